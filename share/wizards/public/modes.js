// The render modes by their numbers: the program's name and what people see.
const modes = {
  "Surfaces": [
    [0, "XYZ", "Surfaces"], [6, "KE", "X-ray"], [5, "KES", "Outlines"], [4, "ZSH", "Relief"], [14, "ZSH2", "Relief, fine"],
    [1, "XYT", "Glass"], [2, "XYZT2", "Glass, lit"], [13, "REFR", "Refraction"],
  ],
  "Grey values": [
    [8, "MIP", "Brightest"], [9, "MiIP", "Darkest"], [7, "GRY", "Slice"], [10, "VFG", "Fog"], [3, "SMN", "Grains"],
  ],
  "Data": [[12, "QRG", "Directions"], [11, "RGB", "Raw values"]],
};

export function fillMenu(menu) {
  for (const [title, group] of Object.entries(modes)) {
    const options = document.createElement("optgroup");
    options.label = title;
    options.append(...group.map(([number, name, text]) => new Option(`${text} (${name})`, number)));
    menu.append(options);
  }
}
