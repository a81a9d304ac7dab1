// Menus of what the program offers: how pictures are drawn, and what they show.
import {run} from "/wizards/public/server.js";
import {quoted} from "/wizards/public/view.js";

const namesIn = reply => Array.from(reply.matchAll(/^300-(.*)/gm), match => match[1]);

// Types that show no voxels come last, and want something else.
const others = {
  plot: "MESH_ADD brings curves for a chart.", ffmpeg: "FF_SETURI and an address bring a video.",
  DeepZoom: "DZ_SETURI and an address bring a picture.", Rasterbuf: "RB_FIELD chooses the picture of another view.",
  Overlay: "Only what stands over the picture is shown.",
};
const inGrey = "This mode needs the renderer Grey.";
const inColours = "This mode shows stored colours or directions; this volume holds grey values.";
const noColours = "Stored colours need the renderer Grey.";

// The heights that reliefs and contours begin at are beyond the values of some types, and densities have no greys to add.
const needsGrey = (type, mode) =>
  ["Class", "gradlite"].includes(type) && ["Z-Shade", "Akku-ZSH", "KES", "KE"].includes(mode) || type === "Class" && mode === "ADD";

// What to do about a picture that shows nothing, or greys in colours that mean nothing; else undefined.
export function adviceFor(type, mode, nothing, greys) {
  if (greys && !(type in others) && mode?.endsWith("RGB")) return inColours;
  if (!nothing) return undefined;
  return others[type] ?? (needsGrey(type, mode) ? inGrey : "Nothing of this volume shows in this mode.");
}

function fill(menu, names, chosen) {
  const known = Array.from(menu.options, option => option.text);
  if (known.join() !== names.join()) menu.replaceChildren(...names.map((name, i) => new Option(name, i)));
  menu.selectedIndex = chosen;
}

// The types of renderers and the modes of the one that draws a view. Commands list those of the current one.
export async function fillMenus(types, modes, view) {
  const other = `IF \${$before != ${quoted(view)}} VIEW_SET`;
  const lines = ["DECLARE string $before", "CECHO .${$before = $root.view.current.name}", `${other} ${quoted(view)}`,
                 "$type = RENDERER_TYPE", "$mode = RENDERER_MODE",
                 "CECHO =${$type}/${$mode}/${$root.vol.current.type}", `${other} \${$root.func.strings.fquote($before)}`];
  const [typeList, modeList, now] = (await run(lines))?.slice(3) ?? ["", "", ""];
  const [, type, mode, kind] = now.match(/=(.*)\/(.*)\/(.*)/) ?? [];
  const names = namesIn(typeList).sort((a, b) => (a in others) - (b in others));
  fill(types, names, names.indexOf(type));
  fill(modes, namesIn(modeList), namesIn(modeList).indexOf(mode));
  const offer = (option, reason) => Object.assign(option, {disabled: Boolean(reason), title: reason || ""});
  for (const option of types.options) offer(option, kind > 1 && ["Class", "gradlite"].includes(option.text) && noColours);
  for (const option of modes.options) offer(option, needsGrey(type, option.text) && inGrey);
}
