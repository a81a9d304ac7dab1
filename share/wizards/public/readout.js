// What lies under the pointer: grey value, voxel and place in the patient.
import {placeInPatient} from "/wizards/public/volume.js";

export class Readout {
  #next = null;  // pixel of the picture to read
  #asked = null;  // the one whose answer is wanted
  #busy = false;

  constructor(element) {
    this.element = element;
  }

  clear() {
    this.#next = this.#asked = null;
    this.element.textContent = "";
  }

  // Asks for one pixel at a time: pointers move faster than answers come.
  async show(pixel, view) {
    this.#next = pixel;
    if (this.#busy) return;
    this.#busy = true;
    while (this.#next) {
      const asked = this.#asked = this.#next;
      const seen = await view.voxelAt(asked).catch(() => null);
      if (this.#asked) this.element.textContent = seen ? describe(seen) : "";
      if (this.#next === asked) this.#next = null;
    }
    this.#busy = false;
  }
}

function describe({grey, unit, organ, voxel, place, placed, length}) {
  return [`${Number(grey.toPrecision(5))} ${unit}`.trim(), organ ? `class ${organ}` : "", `voxel ${voxel.join(" ")}`,
          placed ? `${placeInPatient(place)} ${length}` : ""].filter(part => part).join("   ");
}
