// The start page: the volume as a body or in slices, controls for what is changed most, and a command line for
// everything.
import {Camera} from "/wizards/public/camera.js";
import {openConsole} from "/wizards/public/console.js";
import {listen, notches} from "/wizards/public/gestures.js";
import {adviceFor, fillMenus} from "/wizards/public/menus.js";
import {Picture} from "/wizards/public/picture.js";
import {Readout} from "/wizards/public/readout.js";
import {run} from "/wizards/public/server.js";
import {watch} from "/wizards/public/stream.js";
import {scaled} from "/wizards/public/vectors.js";
import {evaluate, quoted, View} from "/wizards/public/view.js";
import {sideTowards, Volume} from "/wizards/public/volume.js";

const page = Object.fromEntries(Array.from(document.querySelectorAll("[id]"), element => [element.id, element]));
const main = document.querySelector("main");
const canvas = main.querySelector("canvas");
const kinds = Array.from(page.kinds.querySelectorAll("button"));
const [black, white] = page.window.querySelectorAll("input");
const readout = new Readout(page.readout);
const camera = new Camera();
let view, picture;
let volume = null;
let known = {volume: null, changes: 0};  // at the last answer: its name, if any, and how often the page had changed the view
let size = [0, 0];                     // of the picture, as the page wants it
let greyWindow = [0, 1];
let inverted = false;                  // some X-rays show their smallest values white
let lowest = 0;                        // grey value
let left = {};                         // where slices of each kind were left
let pointer = null;                    // that looks, from the middle of the picture
let watching = false;                  // without the right to change anything

const rounded = value => Math.abs(value) < 10 ? value.toFixed(1) : Math.round(value).toString();

// ---- The picture ----

function connect(name) {
  view = new View(name);
  picture = new Picture(canvas, view.address("PNG/1"), {
    advise(nothing) {
      const [type, mode] = [page.type, page.mode].map(menu => menu.selectedOptions[0]?.text);
      return adviceFor(type, mode, nothing, volume?.greys);
    },
    shown(advice) {
      measure();
      page.notice.hidden = true;
      if (advice) tell(advice);
      if (!watching && !canvas.matches(":active")) read();
    },
    // Perhaps it was somebody else who changed things.
    rest() {
      playing = 0;
      if (!watching) view.inTurn(follow);
    },
  });
}

const receive = () => watch(view.address("JPGM/92/0"), blob => {
  if (!watching) keepNames();
  return picture.next(blob);
}, () => tell("The program does not answer."));

function tell(text) {
  page.notice.textContent = text;
  page.notice.hidden = false;
}

const noTexts = 0x1;  // a flag of views

// Another page may have given the view its own size. Then the picture fits into this one, with room beside it.
function measure() {
  camera.dots = Math.max(canvas.width / canvas.clientWidth, canvas.height / canvas.clientHeight);
}

function followSize() {
  const dots = Math.min(devicePixelRatio, 2);
  const wanted = [canvas.clientWidth, canvas.clientHeight].map(length => Math.round(length * dots));
  if (wanted.includes(0) || wanted.join() === size.join()) return;
  view.resize(...wanted);
  view.set({viewflags: `${view.path}.viewflags | ${noTexts}`});  // the page shows texts of its own
  const {zoom} = camera;
  if (volume) camera.reshape(size, wanted, volume.edges);
  if (camera.zoom !== zoom) view.set({zoom: camera.zoom.toFixed(6)});
  size = wanted;
}

// ---- The camera ----

let asked = null;  // the kind of picture that is not there yet
let moved = 0;  // when the hand last did something
let caught = null;  // what it did while the page asks where the view is now

function aim() {
  picture.makeWay();
  view.look(camera);
  if (camera.flat && volume) paintSlice();
}

// The hand would move what was there before.
function look() {
  if (!asked) aim();
}

// Does what the hand does. Somebody else or a flight may have moved the view before it began: then it takes hold of the
// view where that is now.
function steer(change) {
  const begins = performance.now() - moved > 300;
  moved = performance.now();
  if (caught) {
    caught.push(change);
  } else if (asked || !begins) {
    change();
  } else {
    caught = [change];
    view.inTurn(catchUp).catch(() => {}).then(() => {
      const changes = caught;
      caught = null;
      for (const each of changes) each();
    });
  }
}

// As the program's own window does it.
const reset = () => view.inTurn(async () => {
  if (!volume) return;
  await view.settle();
  await run([view.macro("reset")]).catch(() => {});
  await refresh();
  view.finish();
});

function goToSlice(number) {
  if (!volume) return;
  volume.goToSlice(camera, number);
  look();
}

const scroll = slices => slices && goToSlice(volume?.slicesBefore(camera).number + slices);
const countSlices = notches();

// By pixels of the page.
function turn(right, down, factor = 1) {
  const angle = factor * Math.PI / Math.min(canvas.clientWidth, canvas.clientHeight);
  camera.turn(right * angle, down * angle);
  look();
}

// What the hand does to the view.
const hand = {
  drag(x, y) {
    if (camera.flat) hand.move(x, y);
    else turn(x, y, camera.inside ? -camera.zoom / 180 : 1);  // what is seen follows the hand
  },
  stroke(x, y) {
    if (camera.flat) scroll(countSlices(3 * y));
    else hand.drag(x, y);
  },
  dragRight(x, y) {
    (camera.flat ? hand.dragShift : hand.move)(x, y);
  },
  dragShift(x, y) {
    const [low, high] = greyWindow;
    const step = Math.max(high - low, 1) / 300, darker = inverted ? -y : y;
    setWindow(low + (darker - x / 2) * step, high + (darker + x / 2) * step);
    limitWindow();
  },
  move(x, y) {
    camera.move(x, y, canvas.clientHeight);
    look();
  },
  magnify(factor, x, y) {
    camera.magnify(factor, x, y, canvas.clientHeight);
    look();
  },
  roll(angle) {
    if (camera.flat) return;
    camera.roll(angle);
    look();
  },
  wheel(distance, x, y) {
    if (camera.flat) scroll(countSlices(distance));
    else hand.magnify(Math.exp(-distance * 0.0015), x, y);
  },
  step(right, down) {
    if (camera.flat) scroll(right + down);
    else turn(20 * right, 20 * down);
  },
};

const gestures = {
  ...Object.fromEntries(Object.entries(hand).map(([name, act]) => [name, (...how) => steer(() => act(...how))])),
  point(x, y) {
    pointer = [x, y];
    read();
  },
  leave() {
    pointer = null;
    readout.clear();
  },
  rest() {
    view.finish();
  },
  reset,
};

// ---- Slices ----

function read() {
  if (!volume || !pointer) return readout.clear();
  const middle = [canvas.width / 2, canvas.height / 2];
  readout.show(pointer.map((part, i) => Math.floor(part * camera.dots + middle[i])), view);
}

function paintSlice() {
  const {count, number} = volume.slicesBefore(camera);
  page.slice.max = count;
  page.slice.value = number + 1;
  page["slice-text"].textContent = `${number + 1} of ${count}`;
  const sides = {right: camera.right, left: scaled(camera.right, -1), bottom: camera.down, top: scaled(camera.down, -1)};
  for (const [place, direction] of Object.entries(sides)) {
    page.sides.querySelector(`.${place}`).textContent = sideTowards(volume.inPatient(direction));
  }
}

const shownKind = () => camera.flat && volume ? volume.kindBefore(camera) : "3d";
const wantedKind = () => asked?.kind ?? shownKind();

// Of clicks that are faster than the program the last one counts. Who asks twice for a kind begins afresh.
function choose(kind) {
  const afresh = kind === wantedKind();
  const mine = asked = {kind};
  for (const button of kinds) button.classList.toggle("asked", button.value === kind);
  view.inTurn(async () => {
    if (asked === mine && (afresh || kind !== shownKind())) await present(kind).catch(() => {});
    if (asked !== mine) return;
    asked = null;
    for (const button of kinds) button.classList.remove("asked");
  });
}

// From slices to others the greys stay, and each kind stays where it was left.
async function present(kind) {
  const slices = camera.flat && /plane/i.test(page.type.selectedOptions[0]?.text);  // no video on a plane
  const turn = slices && kind !== "3d" && kind !== shownKind();
  if (turn) left[shownKind()] = {position: camera.position, zoom: camera.zoom, size};
  await view.settle();
  // A volume that came this moment gets greys of its own before it is turned.
  await run(turn ? ["! generic/view/follow", view.macro(`slice ${kind}`)] : [view.macro(`present ${kind}`)]);
  await refresh();
  const before = turn && left[kind];
  if (before && volume) {
    Object.assign(camera, {position: before.position, zoom: before.zoom});
    camera.reshape(before.size, size, volume.edges);
    aim();
  }
  view.finish();
}

// ---- Grey window, cut, slab and time ----

function paintWindow() {
  const [low, high] = greyWindow;
  const share = value => `${100 * (value - black.min) / (black.max - black.min)}%`;
  page.window.style.setProperty("--black", share(low));
  page.window.style.setProperty("--white", share(high));
  page.window.classList.toggle("inverted", inverted);
  black.ariaLabel = inverted ? "White up to" : "Black up to";
  white.ariaLabel = inverted ? "Black from" : "White from";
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
  const {radius} = volume;
  const depth = share ? Math.max(camera.distance - radius + 2 * radius * share, 0) : 0;
  view.setRenderer({frontcut: depth.toFixed(3)});
  paintCut();
}

function paintCut() {
  const share = Number(page.cut.value);
  page["cut-text"].textContent = share ? `${Math.round(100 * share)} %` : "none";
}

function setSlab() {
  view.setRenderer({maxdepth: Number(page.slab.value).toFixed(3)});
  paintSlab(page.slab.value);
}

// Scripts may have chosen what the slider does not offer.
function paintSlab(thickness) {
  page["slab-text"].textContent = `${Math.round(thickness)} ${volume.unit}`;
}

function paintTime() {
  page["time-text"].textContent = `${Number(page.time.value) + 1} of ${Number(page.time.max) + 1}`;
}

// ---- How the program draws ----

// `what` is the type of the renderer or its mode.
async function draw(what, name) {
  await view.settle();
  await run([view.macro(`${what} "${name}"`)]).catch(() => {});
  picture.doubt();
  view.finish();
  await refresh().catch(() => {});
  page.mode.disabled = false;
}

// ---- What the program knows ----

function describe(state) {
  const sizes = state.scale.map(edge => Number(edge.toPrecision(3)));
  const cubes = sizes.every(size => size === sizes[0]);
  return `${state.size.join(" × ")} voxels of ${cubes ? sizes[0] : sizes.join(" × ")} ${state.unit}`;
}

// What LOAD answers to those who asked for the volume. Others would measure it without a word.
const faults = {8: "Parts are missing; the log tells which.", 32: "Measures are wrong; the log tells why.",
                128: "Numbers have become equal; the log tells which."};
const faultsOf = bits => Object.keys(faults).filter(bit => bits & bit).map(bit => faults[bit]).join("\n");

function paintNames(state) {
  page.patient.textContent = state.patient ?? "";
  page.series.textContent = state.title || "No volume";
  main.querySelector("header p").textContent = state.volume ? describe(state) : state.refusal || "LOAD and the name of a file bring one.";
  page.faults.textContent = faultsOf(state.faults?.[0]);
}

// While a film plays the view does not come to rest, and somebody else may have gone on to another patient.
let playing = 0;  // since when

async function keepNames() {
  playing ||= performance.now();
  if (performance.now() - playing < 1000) return;
  playing = Infinity;  // until the answer is there
  const ask = async () => (await evaluate("$root.vol.length() > 3"))?.[0] === "1" ? view.state() : null;
  const paint = async () => {
    const state = await ask();
    if (state) paintNames(state);
  };
  const state = await ask().catch(() => null);
  const others = state && (state.patient !== page.patient.textContent || state.title !== page.series.textContent);
  if (others) await view.inTurn(paint).catch(() => {});
  playing = 0;
}

// Other pages may have given the view their own size.
async function claim() {
  await refresh();
  followSize();
}

function paintControls(state) {
  greyWindow = [state.black[0], state.white[0]];
  inverted = state.inverted[0] !== 0;
  [lowest] = state.lowest;
  limitWindow();
  paintWindow();
  const [cut] = state.cut;
  page.cut.value = cut ? (cut - camera.distance + volume.radius) / (2 * volume.radius) : 0;
  paintCut();
  page.slab.max = Math.min(Math.ceil(volume.radius), 1000);  // renderers go no further
  [page.slab.value] = state.slab;
  paintSlab(state.slab[0]);
  page.time.max = state.times[0] - 1;
  [page.time.value] = state.time;
  paintTime();
  page["cut-row"].hidden = camera.flat;
  page["slice-row"].hidden = !camera.flat;
  page.sides.hidden = !camera.flat || !volume.placed;
  page["slab-row"].hidden = !camera.flat || state.mode[0] === 0;
  page["time-row"].hidden = state.times[0] < 2;
  main.classList.toggle("slices", camera.flat);
  for (const button of kinds) button.setAttribute("aria-pressed", button.value === shownKind());
  if (camera.flat) paintSlice();
}

// Why there is no volume, when files were refused: what the log says last, without its times.
async function refusal() {
  const [log] = await run(['CECHO =${$root.func.debug.getlog(4, "LoadSave", "Error", "m")}']) ?? [""];
  return Array.from(log.matchAll(/\d+\.\d+: \d+ [\da-f]+: (?:E: )?(?!zemtal\/)(.*)/g), ([, line]) => line).join("\n");
}

// Commands, scripts and other people may have changed anything.
async function refresh() {
  const [state] = await view.ask(async () => {
    // The first three are no volumes. The program logs an error for each value that is not there.
    const [found] = await evaluate("$root.vol.length() > 3") ?? [];
    if (found === "0") return [{refusal: known.volume ? "" : await refusal()}];
    return Promise.all([view.state(), fillMenus(page.type, page.mode, view.name)]);
  });
  if (!state) return location.reload();
  const before = known;
  known = {volume: state.volume || before.volume || "", changes: view.changes};
  const same = known.volume === before.volume;
  if (!same) left = {};
  if (!same && before.volume !== null) {
    // It may have come this moment: then the current view follows. Or the hand has aimed the view at the volume before, which
    // was still there.
    const untouched = known.changes === before.changes;
    if (untouched) await run(["! generic/view/follow"]);
    const [shown] = await evaluate(`$root.func.strings.contains($root.shown.views, ${quoted(`|${view.name}|`)})`) ?? [];
    if (!untouched || shown !== "1") await run([view.macro(`present ${wantedKind()}`)]);
    return refresh();
  }
  paintNames(state);
  page.controls.hidden = page.kinds.hidden = page.tips.hidden = !state.volume;
  volume = null;
  if (!state.volume) {
    page.sides.hidden = true;
    readout.clear();
    return;
  }
  adopt(state, same);
  // A new view stands as far from the volume as that is deep. Nobody has aimed it yet, nor chosen how it draws.
  const unseen = !camera.flat && Math.abs(camera.distance - Math.hypot(...volume.edges[1])) < 0.01 * volume.radius;
  if (!before.volume && unseen) await present("3d");
}

function adopt(state, same) {
  size = [state.width[0], state.height[0]];
  const tiles = [state.columns[0], state.rows[0]];
  const divided = same && state.zoom[0].toFixed(3) === camera.zoom.toFixed(3) && tiles.join() !== camera.tiles.join();
  const {unit, placed: [placed], greys: [greys], unplaced: [unplaced]} = state;
  const directions = {axes: [state.x, state.y, state.z], sides: [state.left, state.back, state.head]};
  volume = Object.assign(new Volume({...state, ...directions}), {unit, placed, greys, unplaced});
  Object.assign(camera, {position: state.position, forward: state.forward, right: state.right, down: state.down,
                         flat: state.geometry[0] === 4, zoom: state.zoom[0], centre: volume.centre,
                         edges: volume.edges});
  if (divided && camera.flat) {
    camera.divide(tiles, size, volume.edges);
    aim();
  }
  camera.tiles = tiles;
  paintControls(state);
}

// Asks only for the view, which is sooner answered.
async function catchUp() {
  const state = volume && await view.ask(() => view.state());
  if (state && state.volume === known.volume) adopt(state, true);
  else await refresh();
}

// A volume that is new, whoever loaded or chose it, is shown as suits it. Whoever loads single pictures wants to see
// them, not only that they are listed.
async function follow() {
  await run(["! generic/load/listed", "! generic/view/follow"]).catch(() => {});
  await refresh().catch(() => {});
}

// A command may have chosen a type that needs another camera: slices are drawn by planes.
async function followCommand() {
  const type = () => page.type.selectedOptions[0]?.text ?? "";
  const before = type();
  await follow();
  if (volume && type() !== before && /plane/i.test(type()) !== camera.flat) await draw("type", type());
}

// ---- Start ----

// The picture without controls.
async function watchOnly() {
  connect("");
  const allowed = await fetch(view.address("PNG/1"), {method: "HEAD", cache: "no-store"}).catch(() => null);
  if (!allowed?.ok) {
    page.stranger.hidden = false;
    return;
  }
  watching = true;
  main.hidden = false;
  for (const element of [main.querySelector("header"), page.controls, page.kinds, page.tips]) element.hidden = true;
  receive();
}

function listenToControls() {
  for (const what of ["type", "mode"]) {
    page[what].addEventListener("change", () => {
      const name = page[what].selectedOptions[0].text;
      page.mode.disabled = true;  // until it lists the modes of that type
      view.inTurn(() => draw(what, name));
    });
  }
  for (const slider of [black, white]) {
    slider.addEventListener("input", () => setWindow(Number(black.value), Number(white.value)));
  }
  page.slice.addEventListener("input", () => {
    const number = Number(page.slice.value) - 1;
    steer(() => goToSlice(number));
  });
  page.cut.addEventListener("input", setCut);
  page.slab.addEventListener("input", setSlab);
  page.time.addEventListener("input", () => {
    view.setRenderer({"selectedpoint[3]": page.time.value});
    view.redraw();
    paintTime();
  });
  page.reset.addEventListener("click", reset);
}

async function start() {
  // From now on new volumes are shown as suits them.
  const names = await evaluate("$root.view.current.name", "$root.shown.watched = 1");
  if (!names) return watchOnly();
  connect(names[0]);
  main.hidden = page.console.hidden = false;
  page.controls.open = matchMedia("(min-width: 60rem)").matches;
  page.save.href = view.address("PNG/5");
  // They are there before the first picture.
  for (const button of kinds) button.addEventListener("click", () => choose(button.value));
  await view.inTurn(refresh);
  followSize();
  // Pictures are coarse while somebody turns the view, as coarse as this computer needs.
  const adaptive = 0x40;
  view.set({viewflags: `${view.path}.viewflags | ${noTexts | adaptive}`, "fastrender.x": 2, "fastrender.y": 2});
  listen(canvas, gestures);
  canvas.addEventListener("pointerup", () => page.tips.classList.add("known"), {once: true});
  canvas.addEventListener("pointerenter", () => view.inTurn(claim));
  addEventListener("focus", () => view.inTurn(claim));
  new ResizeObserver(followSize).observe(canvas);
  receive();
  listenToControls();
  openConsole(view.name, () => view.inTurn(followCommand));
  canvas.focus();
}

start();
