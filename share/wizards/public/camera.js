// The camera of a view: where it stands, three directions of length 1, and what it turns around.
import {add, cross, dot, scaled, unit} from "/wizards/public/vectors.js";

const radians = degrees => degrees * Math.PI / 180;

const turnAround = (axis, angle) => v =>
  add(add(scaled(v, Math.cos(angle)), cross(axis, v), Math.sin(angle)), axis, dot(axis, v) * (1 - Math.cos(angle)));

export class Camera {
  position = [0, 0, 0];
  forward = [0, 1, 0];
  right = [1, 0, 0];
  down = [0, 0, -1];
  flat = false;  // shows the slice in which it stands
  zoom = 45;     // field of view from top to bottom in degrees; of slices the dots of the picture for each unit
  dots = 1;      // of the picture for a pixel of the page
  tiles = [1, 1];  // slices beside and above each other in one picture
  centre = [0, 0, 0];
  edges = [];  // of the volume around it

  get distance() {
    return dot(add(this.centre, this.position, -1), this.forward);
  }

  // Within the volume, as on a flight through what is hollow.
  get inside() {
    const way = add(this.position, this.centre, -1);
    return !this.flat && this.edges.length > 0 &&
           this.edges.every(edge => 2 * Math.abs(dot(way, edge)) < dot(edge, edge));
  }

  // What a pixel measures at the centre of turns, for a picture of that height; inside at walls, which are near.
  pixelSize(height) {
    if (this.flat) return this.dots / this.zoom;
    const distance = this.inside ? Math.hypot(...this.edges[0]) / 20 : Math.abs(this.distance);
    return 2 * distance * Math.tan(radians(this.zoom / 2)) / height;
  }

  #turn(axis, angle) {
    const turned = turnAround(axis, angle);
    if (!this.inside) this.position = add(this.centre, turned(add(this.position, this.centre, -1)));
    this.aim(turned(this.forward), turned(this.right));
  }

  // Angles in radians. From outside the volume follows them, inside the camera does.
  turn(across, along) {
    this.#turn(this.down, across);
    this.#turn(this.right, -along);
  }

  roll(angle) {
    this.#turn(this.forward, -angle);
  }

  // By pixels of a picture of that height.
  move(x, y, height) {
    const size = this.pixelSize(height);
    this.position = add(add(this.position, this.right, -x * size), this.down, -y * size);
  }

  // What lies at (x, y), measured from the middle of the picture, stays there. Inside, a step to the side soon leads
  // into a wall.
  magnify(factor, x, y, height) {
    const before = this.pixelSize(height);
    const half = Math.atan(Math.tan(radians(this.zoom / 2)) / factor);
    this.zoom = this.flat ? Math.min(Math.max(this.zoom * factor, 1e-4), 1e4)
                          : Math.min(Math.max(half * 360 / Math.PI, 0.5), 120);
    const change = before - this.pixelSize(height);
    if (this.inside || Math.max(...this.tiles) > 1) return;  // each has a middle of its own
    this.position = add(add(this.position, this.right, x * change), this.down, y * change);
  }

  aim(forward, right) {
    this.forward = unit(forward);
    this.right = unit(add(right, this.forward, -dot(right, this.forward)));
    this.down = cross(this.forward, this.right);
  }

  // For a picture of another width and height: a slice that was seen whole stays so, and what the shorter side shows
  // of a body.
  reshape(before, after, edges) {
    if (this.flat) {
      this.zoom *= this.#fittingZoom(edges, ...after) / this.#fittingZoom(edges, ...before);
      return;
    }
    const share = ([width, height]) => Math.min(width / height, 1);
    if (share(before) === share(after)) return;
    const half = Math.tan(radians(this.zoom / 2)) * share(before) / share(after);
    this.zoom = Math.min(Math.atan(half) * 360 / Math.PI, 150);
  }

  // Shows a slice with these edges from border to border.
  #fittingZoom(edges, width, height) {
    const extent = direction => edges.reduce((sum, edge) => sum + Math.abs(dot(edge, direction)), 0);
    const [columns, rows] = this.tiles;
    return Math.min(width / columns / extent(this.right), height / rows / extent(this.down));
  }

  // Slices that were seen whole stay so.
  divide(tiles, size, edges) {
    const before = this.#fittingZoom(edges, ...size);
    this.tiles = tiles;
    this.zoom *= this.#fittingZoom(edges, ...size) / before;
  }
}
