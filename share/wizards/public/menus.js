// Menus of what the program offers: how pictures are drawn, and what they show.
import {run} from "/wizards/public/server.js";

const namesIn = reply => Array.from(reply.matchAll(/^300-(.*)/gm), match => match[1]);

const others = ["plot", "ffmpeg", "DeepZoom", "Rasterbuf", "Overlay"];  // that show no voxels: last

function fill(menu, names, chosen) {
  const known = Array.from(menu.options, option => option.text);
  if (known.join() !== names.join()) menu.replaceChildren(...names.map((name, i) => new Option(name, i)));
  menu.selectedIndex = chosen;
}

// The types of renderers and the modes of the one that draws the current view.
export async function fillMenus(types, modes) {
  const [typeList, modeList, now] = await run(["$type = RENDERER_TYPE", "$mode = RENDERER_MODE",
                                               "CECHO =${$type}/${$mode}"]) ?? ["", "", ""];
  const [, type, mode] = now.match(/=(.*)\/(.*)/) ?? [];
  const names = namesIn(typeList).sort((a, b) => others.includes(a) - others.includes(b));
  fill(types, names, names.indexOf(type));
  fill(modes, namesIn(modeList), namesIn(modeList).indexOf(mode));
}
