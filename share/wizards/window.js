// A window of the program in a browser: "window.html?name" shows that one, without a name the current one.
"use strict";

const canvas = document.querySelector("canvas"), context = canvas.getContext("2d");
const wanted = decodeURIComponent(location.search.slice(1).split("&").find(part => part && !part.includes("=")) ?? "");
const socket = new WebSocket(`${location.origin.replace("http", "ws")}/Marigold/websocket?${encodeURIComponent(wanted)}`);
let shown = wanted;  // the window, which a dialog may cover

// A text as a word of a command line, in which no expression counts: "$ " stands for "$".
const quoted = text => `"${text.replace(/["\\]/g, "\\$&").replaceAll("$", "$$ ")}"`;

// The first picture may take what suits this page; who may only watch changes nothing.
const command = text => fetch(`/CMD/XML/${Date.now()}/${encodeURIComponent(text)}`).catch(console.error);
if (!wanted) command(`! generic/view/watch ${innerWidth} ${innerHeight}`);

// ---- Pictures ----

const bytes = text => Uint8Array.from(atob(text), letter => letter.charCodeAt(0));

function put(top, left, bottom, right, color) {
  const tile = context.createImageData(right - left, bottom - top);
  for (let i = 0; i < tile.data.length / 4; ++i) {
    tile.data.set(color(i), 4 * i);
    tile.data[4 * i + 3] = 255;
  }
  context.putImageData(tile, left, top);
}

// Each returns what draws it, perhaps after a while: pictures are unpacked side by side.
const calls = {
  Resize: (width, height) => () => {
    if (canvas.width === width && canvas.height === height) return;
    canvas.width = width;
    canvas.height = height;
  },
  Fill: (top, left, bottom, right, color) => () => {
    context.fillStyle = `#${color}`;
    context.fillRect(left, top, right - left, bottom - top);
  },
  RGB: (top, left, bottom, right, text) => () => {
    const data = bytes(text);
    put(top, left, bottom, right, i => data.subarray(3 * i, 3 * i + 3));
  },
  Pal: (top, left, bottom, right, count, text) => () => {
    const data = bytes(text), together = {2: 8, 3: 5, 4: 4}[count];
    put(top, left, bottom, right, i => {
      const digits = data[3 * count + Math.floor(i / together)];
      const color = Math.floor(digits / count ** (together - 1 - i % together)) % count;
      return data.subarray(3 * color, 3 * color + 3);
    });
  },
  JPG: async (top, left, bottom, right, text) => {
    const picture = await createImageBitmap(new Blob([bytes(text)], {type: "image/jpeg"}));
    return () => context.drawImage(picture, left, top);
  },
  Seq: number => () => socket.send(`Ack(${shown.replace(/,/g, "")},${number})`),
};

// Drawn in the order in which they came, or an old tile would cover a new one.
let drawn = Promise.resolve();
socket.onmessage = message => {
  const [, name, list] = /^(\w+)\((.*)\);\s*$/s.exec(message.data);
  const [from, ...values] = JSON.parse(`[${list.replace(/\\x/g, "\\u00")}]`);
  const ready = calls[name](...values);
  drawn = drawn.then(async () => {
    shown = from;
    document.title = from;
    (await ready)();
  }).catch(console.error);
};
socket.onclose = () => document.querySelector("p").hidden = false;

// ---- Input. One request at a time keeps the order; of moves that wait only the last one counts ----

const waiting = [];
let busy = false;

async function send(kind, ...values) {
  if (kind === "MMOVE" && waiting.at(-1)?.[0] === kind) waiting.pop();
  waiting.push([kind, ...values]);
  if (busy) return;
  busy = true;
  while (waiting.length) {
    await command(`EVENT_INJECT -w ${quoted(shown)} ${waiting.shift().join(" ")}`);
  }
  busy = false;
}

function place(event) {
  const box = canvas.getBoundingClientRect();
  return [Math.round(event.clientX - box.left), Math.round(event.clientY - box.top), 0];
}

const buttons = ["left", "middle", "right"];
canvas.onpointermove = event => send("MMOVE", ...place(event));
canvas.onpointerdown = event => {
  canvas.focus();
  canvas.setPointerCapture(event.pointerId);
  send("MMOVE", ...place(event));
  if (buttons[event.button]) send("MPRESS", buttons[event.button]);
};
canvas.onpointerup = event => {
  send("MMOVE", ...place(event));
  if (buttons[event.button]) send("MRELEASE", buttons[event.button]);
};
canvas.oncontextmenu = event => event.preventDefault();
canvas.addEventListener("wheel", event => {
  event.preventDefault();
  send("MRELATIVE", 0, 0, 0, -Math.sign(event.deltaY));
}, {passive: false});

// What the keys mean to the program: characters stand for themselves.
const symbols = {
  Backspace: 8, Tab: 9, Enter: 13, Escape: 27, Delete: 127, Insert: 0xe022, ArrowUp: 0xe032, ArrowDown: 0xe033,
  ArrowLeft: 0xe034, ArrowRight: 0xe035, PageUp: 0xe036, PageDown: 0xe037, Home: 0xe038, End: 0xe039,
};
const modifiers = {Shift: 0xe300, Control: 0xe301, Alt: 0xe302, Meta: 0xe303, AltGraph: 0xe304};
const nothing = 0xe000;

function key(kind, event) {
  let symbol = symbols[event.key] ?? nothing, label = symbol;
  const code = event.key.length === 1 ? event.key.charCodeAt(0) : 0;
  if (code >= 0x20 && code <= 0xff) {
    symbol = event.ctrlKey && !event.altKey && code >= 0x40 ? code & 31 : code;
    label = event.key.toUpperCase().charCodeAt(0);
  } else if (/^F\d+$/.test(event.key)) {
    symbol = label = 0xe100 + Number(event.key.slice(1));
  } else if (modifiers[event.key]) {
    label = modifiers[event.key] + (event.location === 2 ? 0x40 : 0);
  } else if (symbol === nothing) {
    return;
  }
  event.preventDefault();
  send(kind, symbol, label, event.keyCode);
}
canvas.onkeydown = event => key(event.repeat ? "KREPEAT" : "KPRESS", event);
canvas.onkeyup = event => key("KRELEASE", event);
canvas.focus();
