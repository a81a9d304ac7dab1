// Where the voxels of a volume lie in the world and in the patient, whose x runs to the left, y to the back, z to the
// head.
import {add, dot, scaled} from "/wizards/public/vectors.js";

const largest = values => values.indexOf(Math.max(...values));

const sides = [["L", "R"], ["P", "A"], ["H", "F"]];
const side = (value, axis) => sides[axis][value < 0 ? 1 : 0];

// The side of the patient towards which a direction runs: "L", or "LA" between left and front.
export function sideTowards(direction) {
  const strength = direction.map(Math.abs);
  return [0, 1, 2].filter(axis => strength[axis] > 0.35).sort((a, b) => strength[b] - strength[a])
                  .map(axis => side(direction[axis], axis)).join("");
}

// "L 12.5  A 30.0  H 4.1"
export const placeInPatient = point =>
  point.map((value, axis) => `${side(value, axis)} ${Math.abs(value).toFixed(1)}`).join("  ");

export class Volume {
  // `sides` are the patient's axes in the world, `kinds` the names of the slices across each axis of the volume.
  constructor({size, scale, corner, axes, sides, kinds}) {
    Object.assign(this, {size, scale, corner, axes, sides, kinds});
    this.edges = axes.map((axis, i) => scaled(axis, size[i] * scale[i]));
    this.centre = this.edges.reduce((sum, edge) => add(sum, edge, 0.5), corner);
    this.radius = Math.hypot(...size.map((count, i) => count * scale[i])) / 2 || 1;  // of a ball around it
  }

  inPatient(direction) {
    return this.sides.map(side => dot(side, direction));
  }

  #axisBefore(camera) {
    return largest(this.axes.map(direction => Math.abs(dot(direction, camera.forward))));
  }

  kindBefore(camera) {
    return this.kinds[this.#axisBefore(camera)];
  }

  // The slices that a camera looks at, counted from the head to the feet, from the front to the back and from
  // right to left: how many there are, in which the camera stands, and the way to the next one. DICOM pictures
  // without sides, such as those of an ultrasound film, come one after the other.
  slicesBefore(camera) {
    const axis = this.#axisBefore(camera);
    const along = this.unplaced ? dot(this.axes[axis], camera.forward)
                            : dot(this.inPatient(camera.forward), [1, 1, -1]);
    const onwards = along < 0 ? -1 : 1;
    const count = this.size[axis];
    const place = count / 2 - onwards * camera.distance / this.scale[axis];
    return {count, number: Math.min(Math.max(Math.floor(place), 0), count - 1), place,
            step: scaled(camera.forward, onwards * this.scale[axis])};
  }

  // Into the middle of a slice, so that no greys of its neighbours are mixed in.
  goToSlice(camera, number) {
    const {count, place, step} = this.slicesBefore(camera);
    camera.position = add(camera.position, step, Math.min(Math.max(number, 0), count - 1) + 0.5 - place);
  }
}
