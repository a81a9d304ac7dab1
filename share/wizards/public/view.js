// A view of the program as its variables: read now and then, written at most once per animation frame.
import {escaped, run} from "/wizards/public/server.js";

// Of a view's word of pending work.
const pending = {redraw: 0x2, drawOnce: 0x8, newSize: 0x40, fullQuality: 0x400};

export const quoted = text => `"${text.replace(/["\\]/g, "\\$&")}"`;

// The values of expressions as texts; null when nobody is logged in.
export async function evaluate(...expressions) {
  const replies = await run(expressions.map(expression => `CECHO =\${${expression}}`));
  return replies && replies.map(reply => reply.match(/^303 O\.K\. =(.*)/)?.[1] ?? "");
}

// "Family^Given^Middle", perhaps followed by "=" and the same in other letters, as "Family, Given Middle".
function readableName(name) {
  const [family = "", ...given] = name.split("=")[0].split("^").map(part => part.trim()).filter(part => part);
  return given.length ? `${family}, ${given.join(" ")}` : family;
}

export class View {
  #wishes = new Map();
  #marks = 0;  // of `pending`
  #rest;
  #sending = null;            // a promise while there is something to send
  #turn = Promise.resolve();  // the last one
  changes = 0;                // counts wishes

  constructor(name) {
    this.name = name;
    this.path = `$root.view[${quoted(name)}]`;
    this.renderer = `$root.renderer[${this.path}.getrenderer(-1)]`;
  }

  // Runs one of the macros for views, also while another view is the current one.
  macro(words) {
    return `! generic/view/of ${quoted(this.name)} ${quoted(words)}`;
  }

  address(format) {
    return `/View/${format}/ByPos/${escaped(this.name)}/0/0/0`;
  }

  // Later wishes replace those that have not been sent.
  set(values) {
    for (const [name, value] of Object.entries(values)) this.#wish(`${this.path}.${name}`, value);
  }
  setRenderer(values) {
    for (const [name, value] of Object.entries(values)) this.#wish(`${this.renderer}.${name}`, value);
  }

  // What the page shows of the view and of the current volume; null when nobody is logged in.
  async state() {
    const vector = (expression, digits = 6) => `$root.func.vector.tostring(${expression}, ${digits})`;
    const volume = "$root.vol.current";
    const side = (...axis) => vector(`$root.func.mirel.patienttoglobal(${axis})`);
    const expressions = {
      left: side(1, 0, 0), back: side(0, 1, 0), head: side(0, 0, 1),
      position: vector(`${this.path}.cam.pos`), forward: vector(`${this.path}.cam.dir`),
      right: vector(`${this.path}.cam.right`), down: vector(`${this.path}.cam.down`), zoom: `${this.path}.zoom`,
      width: `${this.path}.size.x`, height: `${this.path}.size.y`, geometry: `${this.path}.camgeometry`,
      columns: `${this.path}.mosaic.x`, rows: `${this.path}.mosaic.y`,
      size: vector(`${volume}.size`, 0), scale: vector(`${volume}.scale`), corner: vector(`${volume}.offset`),
      x: vector(`${volume}.turn[0]`), y: vector(`${volume}.turn[1]`), z: vector(`${volume}.turn[2]`),
      times: `${volume}.size[3]`, time: `${this.renderer}.selectedpoint[3]`,
      black: `${this.renderer}.gwindow.min`, white: `${this.renderer}.gwindow.max`,
      mode: `${this.renderer}.rendermodenum`, cut: `${this.renderer}.frontcut`, slab: `${this.renderer}.maxdepth`,
      lowest: "$root.func.mirel.toHU(0)", inverted: `${volume}.flags & 0x2`,
      faults: `${volume}.faults`,
      greys: `${volume}.type == 1 && !$root.scan.surfaces`,  // and neither colours nor directions
      placed: "$root.func.mirel.hasSides()",
      unplaced: '!$root.func.mirel.hasSides() && typeof($root.func.mirel.meta.get(, "Dicom/(0008,0016)*")) == "string"',
    };
    const known = name => `$root.func.mirel.meta.get(, "${name}")`;
    const values = await evaluate(`${volume}.name`, known("Dicom/(0008,103e)*"), known("Data/Path"), known("Dicom/(0010,0010)*"),
                                  `${volume}.meta.physicalsize.unit`, "$root.func.mirel.getSliceKinds()",
                                  ...Object.values(expressions));
    if (!values) return null;
    const [name, series, path, patient, unit, kinds, ...texts] = values;
    // LOAD gives this name to what it finds in the folder where the program was started.
    const title = /^Loader(_\d+)?$/.test(name) ? series.trim() || path.replace(/.*\//, "") || name : name;
    const numbers = texts.map(text => text.split(" ").map(Number));
    return {volume: name, title, patient: readableName(patient), unit, kinds: kinds.split(" "),
            ...Object.fromEntries(Object.keys(expressions).map((name, i) => [name, numbers[i]]))};
  }

  // What the picture shows at a pixel; null where it shows nothing.
  async voxelAt([x, y]) {
    const seen = "$root.global.pointer", at = ["x", "y", "z"].map(axis => `${seen}.voxel.${axis}`);
    const volume = `${seen}.voxel.name`;  // which need not be the current one
    const look = `${this.path}.pointat(${x}, ${y}) && ${at[0]} >= 0`;
    // Beside the volume there are no values, and the program logs an error for each that is asked for.
    if ((await evaluate(look))?.[0] !== "1") return null;
    // Files tell where the middle of the first voxel lies, and the world begins there with its corner.
    const place = `$root.func.vector.subtract(${seen}.coord, $root.func.mirel.localtoglobal(0.5, 0.5, 0.5, ${volume}))`;
    const expressions = [look, `$root.func.mirel.toHU(${seen}.voxel.norm, ${volume})`, `${seen}.voxel.class`, ...at,
                         `$root.func.vector.tostring($root.func.mirel.globaltopatientmove(${place}, ${volume}), 6)`,
                         `$root.func.mirel.HUunit(${volume})`, `$root.func.mirel.hasSides(${volume})`,
                         `$root.vol[${volume}].meta.physicalsize.unit`];
    const [reply] = await run([`CECHO ${expressions.map(expression => `\${${expression}}`).join(" ")}`]) ?? [""];
    const texts = reply.replace("303 O.K. ", "").trim().split(" ");
    const [found, grey, organ, ...rest] = texts.slice(0, 9).map(Number);
    // A volume may have become current of which there is no picture yet, and which has no voxel there.
    if (!found || ![grey, organ, ...rest].every(Number.isFinite)) return null;
    const unit = texts[9] === "US" ? "" : texts[9];  // unspecified
    return {grey, unit, organ, voxel: rest.slice(0, 3), place: rest.slice(3), placed: texts[10] === "1", length: texts[11]};
  }

  look(camera) {
    const vectors = {pos: camera.position, dir: camera.forward, right: camera.right, down: camera.down};
    for (const [name, vector] of Object.entries(vectors)) {
      ["x", "y", "z"].forEach((axis, i) => this.#wish(`${this.path}.cam.${name}.${axis}`, vector[i].toFixed(6)));
    }
    this.set({zoom: camera.zoom.toFixed(6)});
  }

  // The picture in its full quality. Comes by itself when nothing changes for a moment.
  finish() {
    clearTimeout(this.#rest);
    this.#mark(pending.fullQuality | pending.drawOnce);
  }

  // Waits until the program has all that was wished, also meanwhile.
  async settle() {
    while (this.#sending) await this.#sending;
  }

  // What asks the program and paints its answer goes one after the other: a late answer would bring back what was there
  // before, and the next gesture would send it to the program.
  inTurn(action) {
    return this.#turn = this.#turn.catch(() => {}).then(action);
  }

  // The answer to a question. When the page has wished something meanwhile, which that answer would take back, it asks
  // again.
  async ask(question) {
    for (;;) {
      await this.settle();
      const before = this.changes;
      const answer = await question();
      if (this.changes === before) return answer;
    }
  }

  // For settings that do not do it themselves.
  redraw() {
    this.#mark(pending.redraw);
  }

  resize(width, height) {
    this.set({"size.x": width, "size.y": height});
    this.#mark(pending.newSize | pending.redraw);
  }

  #mark(bits) {
    this.#marks |= bits;
    this.#sending ??= this.#send();
  }

  #wish(target, value) {
    this.#wishes.delete(target);  // the last one goes last
    this.#wishes.set(target, value);
    ++this.changes;
    clearTimeout(this.#rest);
    this.#rest = setTimeout(() => this.finish(), 150);
    this.#sending ??= this.#send();
  }

  async #send() {
    while (this.#wishes.size || this.#marks) {
      await new Promise(requestAnimationFrame);
      const wishes = this.#wishes, marks = this.#marks;
      this.#wishes = new Map();
      this.#marks = 0;
      const assignments = Array.from(wishes, ([target, value]) => `${target} = ${value}`);
      assignments.push(`${this.path}.changed |= ${marks}`);
      try {
        await run([`CECHO \${${assignments.join(", ")}}`]);
      } catch {
        // The line is down. The page tells already what was wished, so the picture has to follow later.
        for (const target of this.#wishes.keys()) wishes.delete(target);
        this.#wishes = new Map([...wishes, ...this.#wishes]);
        this.#marks |= marks;
        await new Promise(done => setTimeout(done, 1000));
      }
    }
    this.#sending = null;
  }
}
