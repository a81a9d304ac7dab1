// The render modes of a renderer, as people see them: by the program's names, in groups.
const words = {
  "Surfaces": {
    XYZ: "Surfaces", KE: "X-ray", KES: "Outlines", ZSH: "Relief", ZSH2: "Relief, fine", XYT: "Glass", XYZT2: "Glass, lit",
    REFR: "Refraction", Gradient: "Surfaces", Grad2: "Surfaces, stepped", GaussInt: "Surfaces, smooth",
    GaussReg: "Surfaces, by regression", "Z-Shade": "Relief", "Akku-ZSH": "Relief, thick",
  },
  "Grey values": {
    MIP: "Brightest", MiIP: "Darkest", GRY: "Slice", VFG: "Fog", SMN: "Grains", VR: "Body", IPIVR: "Body, smooth",
    MAP: "Most opaque", ADD: "Sum", GREY: "Slice", CVP: "Nearest vessels",
  },
  "Data": {QRG: "Directions", RGB: "Raw values", NORMRGB: "Directions"},
};

// `names` are those of the renderer's modes by their numbers.
export function fillMenu(menu, names) {
  menu.replaceChildren();
  for (const [title, group] of Object.entries(words)) {
    const options = document.createElement("optgroup");
    options.label = title;
    options.append(...Object.entries(group).flatMap(([name, text]) =>
      names.includes(name) ? [new Option(`${text} (${name})`, names.indexOf(name))] : []));
    if (options.children.length) menu.append(options);
  }
}
