// The start page: the volume, controls for what is changed most, and a command line for everything.
import {Camera} from "/wizards/public/camera.js";
import {openConsole} from "/wizards/public/console.js";
import {listen} from "/wizards/public/gestures.js";
import {fillMenu} from "/wizards/public/modes.js";
import {run} from "/wizards/public/server.js";
import {watch} from "/wizards/public/stream.js";
import {evaluate, View} from "/wizards/public/view.js";

const page = Object.fromEntries(Array.from(document.querySelectorAll("[id]"), element => [element.id, element]));
const main = document.querySelector("main");
const canvas = main.querySelector("canvas");
const [black, white] = page.window.querySelectorAll("input");
const camera = new Camera();
let view;
let edges = [];     // of the volume, as vectors in world units
let radius = 1;     // of a ball around it
let home = null;    // how the camera that came with the file looks: forward, right
let size = "";      // of the canvas, in pixels of the picture
let aspect = 1;     // of the view's picture, width to height
let shownVolume = "";
let greyWindow = [0, 1];
let lowest = 0;     // grey value

const rounded = value => Math.abs(value) < 10 ? value.toFixed(1) : Math.round(value).toString();

// ---- The picture ----

const frame = canvas.getContext("bitmaprenderer");
let pictures = 0;  // counts those shown
let refining = 0;
let watching = false;  // without the right to change anything

async function show(blob) {
  const bitmap = await createImageBitmap(blob);
  canvas.width = bitmap.width;
  canvas.height = bitmap.height;
  frame.transferFromImageBitmap(bitmap);
  ++pictures;
  page.notice.hidden = true;
}

// Streams send what is small. Once nothing moves any more, the exact picture takes the place of the last one, and
// the page looks whether it was somebody else who changed things.
function refineLater() {
  clearTimeout(refining);
  refining = setTimeout(async () => {
    const before = pictures;
    const reply = await fetch(view.address("PNG/1"), {cache: "no-store"}).catch(() => null);
    const blob = reply?.ok && await reply.blob();
    if (blob && pictures === before) show(blob);
    if (!watching) await follow();
  }, 700);
}

function showNext(blob) {
  refineLater();
  return show(blob);
}

function tell(text) {
  page.notice.textContent = text;
  page.notice.hidden = false;
}

function followSize() {
  const scale = Math.min(devicePixelRatio, 2);
  const [width, height] = [canvas.clientWidth, canvas.clientHeight].map(size => Math.round(size * scale));
  if (!width || !height || `${width} ${height}` === size) return;
  size = `${width} ${height}`;
  view.resize(width, height);
  const {zoom} = camera;
  camera.reshape(aspect, width / height);
  if (camera.zoom !== zoom) view.set({zoom: camera.zoom.toFixed(6)});
  aspect = width / height;
}

// ---- The camera ----

function reset() {
  if (home) camera.aim(...home);
  else camera.aimUpright(edges[1], edges[0]);
  page.cut.value = 0;
  setCut();
  fit();
}

function fit() {
  camera.fit(edges, canvas.clientWidth / canvas.clientHeight);
  view.setRenderer({light: Math.round(8 * camera.distance)});  // a little darker at the back
  view.look(camera);
}

const turnPerPixel = () => Math.PI / Math.min(canvas.clientWidth, canvas.clientHeight);

const gestures = {
  turn(x, y) {
    camera.turn(x * turnPerPixel(), y * turnPerPixel());
    view.look(camera);
  },
  move(x, y) {
    camera.move(x, y, canvas.clientHeight);
    view.look(camera);
  },
  magnify(factor, x, y) {
    camera.magnify(factor, x, y, canvas.clientHeight);
    view.look(camera);
  },
  roll(angle) {
    camera.roll(angle);
    view.look(camera);
  },
  window(x, y) {
    const [low, high] = greyWindow;
    const step = Math.max(high - low, 1) / 300;
    setWindow(low + (y - x / 2) * step, high + (y + x / 2) * step);
    limitWindow();
  },
  rest() {
    view.finish();
  },
  reset,
};

// ---- Grey window, cut and mode ----

function paintWindow() {
  const [low, high] = greyWindow;
  const share = value => `${100 * (value - black.min) / (black.max - black.min)}%`;
  page.window.style.setProperty("--black", share(low));
  page.window.style.setProperty("--white", share(high));
  [black.value, white.value] = greyWindow;
  page["window-text"].textContent = `${rounded(low)} to ${rounded(high)}`;
}

function setWindow(low, high) {
  greyWindow = low < high ? [low, high] : [high, low];
  paintWindow();
  view.setRenderer({"gwindow.min": greyWindow[0].toFixed(3), "gwindow.max": greyWindow[1].toFixed(3)});
}

// Far enough around the window, but not below the smallest grey value.
function limitWindow() {
  const [low, high] = greyWindow;
  const room = 0.6 * (high - low);
  for (const slider of [black, white]) {
    slider.min = Math.min(Math.max(lowest, low - room), low);
    slider.max = high + room;
    slider.step = (slider.max - slider.min) / 1000;
  }
}

// The cut goes through the volume from its nearest to its farthest point.
function setCut() {
  const share = Number(page.cut.value);
  const depth = share ? Math.max(camera.distance - radius + 2 * radius * share, 0) : 0;
  view.setRenderer({frontcut: depth.toFixed(3)});
  paintCut(share);
}

function paintCut(share) {
  page["cut-text"].textContent = share ? `${Math.round(100 * share)} %` : "none";
}

// ---- What the program knows ----

function describe(state) {
  const sizes = state.scale.map(edge => Number(edge.toPrecision(3)));
  const cubes = sizes.every(size => size === sizes[0]);
  return `${state.size.join(" × ")} voxels of ${cubes ? sizes[0] : sizes.join(" × ")} ${state.unit}`;
}

// Other pages may have given the view their own size.
async function claim() {
  await refresh();
  followSize();
}

// Commands, scripts and other people may have changed anything.
async function refresh() {
  const before = view.changes;
  const [state, modes] = await Promise.all([view.state(), run(["RENDERER_MODE"])]);
  if (!state) return location.reload();
  size = `${state.width} ${state.height}`;
  aspect = state.width / state.height;
  if (view.changes !== before) return;  // the hand was faster
  shownVolume = state.volume;
  main.querySelector("h1").textContent = shownVolume || "No volume";
  main.querySelector("header p").textContent = shownVolume ? describe(state) : "LOAD and the name of a file bring one.";
  if (!shownVolume) return;
  Object.assign(camera, {position: state.position, forward: state.forward, right: state.right, down: state.down});
  [camera.zoom] = state.zoom;
  edges = [state.x, state.y, state.z].map((axis, i) => axis.map(part => part * state.size[i] * state.scale[i]));
  camera.centre = state.corner.map((value, i) => value + (edges[0][i] + edges[1][i] + edges[2][i]) / 2);
  const known = [state.homeForward, state.homeRight].every(v => v.length === 3 && v.some(part => part !== 0));
  home = known ? [state.homeForward, state.homeRight] : null;
  radius = Math.hypot(...state.size.map((size, i) => size * state.scale[i])) / 2 || 1;
  greyWindow = [state.black[0], state.white[0]];
  [lowest] = state.lowest;
  limitWindow();
  paintWindow();
  fillMenu(page.mode, Array.from(modes[0].matchAll(/^300-(.*)/gm), match => match[1]));
  [page.mode.value] = state.mode;
  const [cut] = state.cut;
  page.cut.value = cut ? (cut - camera.distance + radius) / (2 * radius) : 0;
  paintCut(Number(page.cut.value));
  // A new view stands as far from the volume as that is deep, which seldom suits the window.
  if (Math.abs(camera.distance - Math.hypot(...edges[1])) < 0.01 * radius) fit();
}

// A volume that is new, whoever loaded or chose it, is shown as suits it.
async function follow() {
  await run(["! generic/view/follow"]).catch(() => {});
  await refresh().catch(() => {});
}

// ---- Start ----

// The picture without controls.
async function watchOnly() {
  view = new View("");
  const allowed = await fetch(view.address("PNG/1"), {method: "HEAD", cache: "no-store"}).catch(() => null);
  if (!allowed?.ok) {
    page.stranger.hidden = false;
    return;
  }
  watching = true;
  main.hidden = false;
  main.querySelector("header").hidden = page.controls.hidden = page.tips.hidden = true;
  watch(view.address("JPGM/92/0"), showNext, () => tell("The program does not answer."));
}

async function start() {
  const names = await evaluate("$root.view.current.name");
  if (!names) return watchOnly();
  view = new View(names[0]);
  main.hidden = page.console.hidden = false;
  page.controls.open = matchMedia("(min-width: 50rem)").matches;
  page.save.href = view.address("PNG/5");
  await refresh();
  // Coarse pictures while somebody turns the view, as coarse as this computer needs.
  const adaptive = 0x40;
  view.set({viewflags: `${view.path}.viewflags | ${adaptive}`, "fastrender.x": 2, "fastrender.y": 2});
  listen(canvas, gestures);
  canvas.addEventListener("pointerup", () => page.tips.classList.add("known"), {once: true});
  canvas.addEventListener("pointerenter", claim);
  addEventListener("focus", claim);
  new ResizeObserver(followSize).observe(canvas);
  watch(view.address("JPGM/92/0"), showNext, () => tell("The program does not answer."));

  page.mode.addEventListener("change", () => view.setRenderer({rendermodenum: page.mode.value}));
  page.cut.addEventListener("input", setCut);
  page.reset.addEventListener("click", reset);
  for (const slider of [black, white]) {
    slider.addEventListener("input", () => setWindow(Number(black.value), Number(white.value)));
  }
  openConsole(follow);
  canvas.focus();
}

start();
