// What lies under the pointer in a slice: grey value, voxel and place in the patient.
import {evaluate} from "/wizards/public/view.js";
import {placeInPatient} from "/wizards/public/volume.js";

export class Readout {
  #next = null;  // point of the world to read
  #busy = false;

  constructor(element) {
    this.element = element;
  }

  clear() {
    this.#next = null;
    this.element.textContent = "";
  }

  // Asks for one value at a time: pointers move faster than answers come.
  async show(point, volume, time) {
    this.#next = point;
    if (this.#busy) return;
    this.#busy = true;
    while (this.#next) {
      const asked = this.#next;
      const text = await this.#describe(asked, volume, time);
      if (this.#next) this.element.textContent = text;
      if (this.#next === asked) this.#next = null;
    }
    this.#busy = false;
  }

  async #describe(point, volume, time) {
    const voxel = volume.voxelAt(point);
    if (!voxel) return "";
    const grey = `$root.func.mirel.toHU($root.func.mirel.getfield(, Norm, ${voxel.join(", ")}, ${time}))`;
    const marked = `$root.func.mirel.getvoxelclass(${voxel.join(", ")})`;
    const [value, organ] = await evaluate(grey, marked).catch(() => null) ?? ["", ""];
    const greyText = value && `${Number(Number(value).toPrecision(5))} ${volume.greyUnit}`.trim();
    return [greyText, Number(organ) ? `class ${organ}` : "", `voxel ${voxel.join(" ")}`,
            `${placeInPatient(point)} ${volume.unit}`].filter(part => part).join("   ");
  }
}
