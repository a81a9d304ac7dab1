// The command line at the foot of the page, and the replies above it.
import {run} from "/wizards/public/server.js";
import {quoted} from "/wizards/public/view.js";

const section = document.getElementById("console");
const [answers, hints] = ["answers", "hints"].map(id => document.getElementById(id));
const form = section.querySelector("form");
const input = form.querySelector("textarea");

const typed = [];  // earlier commands; `recalled` is the one shown
let recalled = 0;
let commands = [];  // name and help of each
let view;  // on which commands work: the one that the page shows, until somebody chooses another one here
let afterCommand;
const running = new Set();  // what stops each command that has no reply yet

function element(name, text, kind = "") {
  const result = document.createElement(name);
  result.textContent = text;
  result.className = kind;
  return result;
}

function edit(text) {
  input.value = text;
  input.dispatchEvent(new Event("input"));
  input.focus();
}

// One line of a reply: codes from 400 on are failures.
const replyLine = line => element("span", line + "\n", /^[45]\d\d[ -]/.test(line) ? "bad" : "");

// Help pages come as web pages unless somebody asks for text, which is what can be read here.
const asText = line => line.replace(/^\s*MAN\s+(?!-)/i, "MAN -t ");

// What stands in front of the commands of the help's examples. These can be pasted with the answers between them.
const example = /^\s*> /;

// The current view is the same for everybody, and others may work in another one.
async function runInView(lines, signal) {
  const ownView = `CECHO .\${$root.func.mirel.workIn(${quoted(view)})}`;
  const replies = await run([ownView, ...lines, "CECHO =${$root.view.current.name}"], signal);
  view = replies?.at(-1)?.match(/^303 O\.K\. =(.+)/)?.[1] ?? view;
  return replies?.slice(1);
}

async function answer(text) {
  const all = text.split("\n").filter(line => line.trim()), examples = all.filter(line => example.test(line));
  const lines = examples.length ? examples.map(line => line.replace(example, "")) : all;
  if (!lines.length) return;
  typed.push(text);
  recalled = typed.length;
  const block = element("pre", "");
  block.append(element("span", lines.join("\n") + "\n", "command"), element("span", "Running. Escape stops it.", "waiting"));
  answers.append(block);
  answers.scrollTop = answers.scrollHeight;
  const stop = new AbortController();
  running.add(stop);
  const problem = () => stop.signal.aborted ? "Stopped." : "500 The program does not answer.";
  const replies = await runInView(lines.map(asText), stop.signal).catch(() => lines.map(problem));
  running.delete(stop);
  if (!replies) return location.reload();
  block.replaceChildren(...lines.flatMap((line, i) => [
    element("span", line + "\n", "command"), ...(replies[i] ?? "").replace(/\n$/, "").split("\n").map(replyLine),
  ]));
  answers.scrollTop = answers.scrollHeight;
  afterCommand();
}

// Commands that begin with what is being typed.
function showHints() {
  const word = input.value.trimStart().toUpperCase();
  const fitting = /\s/.test(word) || !word ? [] : commands.filter(([name]) => name.startsWith(word)).slice(0, 6);
  hints.replaceChildren(...fitting.map(([name, help]) => {
    const item = document.createElement("li");
    const choose = element("button", name);
    choose.type = "button";
    choose.addEventListener("click", () => edit(name + " "));
    item.append(choose, element("span", help, "quiet"));
    return item;
  }));
}

// `shown` is the name of the page's view; `done` is called after each command.
export async function openConsole(shown, done) {
  view = shown;
  afterCommand = done;
  form.addEventListener("submit", event => {
    event.preventDefault();
    const text = input.value;
    edit("");
    answer(text);
  });
  input.addEventListener("input", () => {
    input.style.height = "auto";
    input.style.height = `${input.scrollHeight}px`;
    showHints();
  });
  input.addEventListener("keydown", event => {
    const step = {ArrowUp: -1, ArrowDown: 1}[event.key];
    if (event.key === "Enter" && !event.shiftKey) {
      event.preventDefault();
      form.requestSubmit();
    } else if (event.key === "Escape") {
      if (running.size) running.forEach(stop => stop.abort());
      else answers.replaceChildren();
    } else if (event.key === "Tab" && hints.firstChild) {
      event.preventDefault();
      hints.querySelector("button").click();
    } else if (step && !input.value.includes("\n")) {
      event.preventDefault();
      recalled = Math.min(Math.max(recalled + step, 0), typed.length);
      edit(typed[recalled] ?? "");
    }
  });
  const [list] = await run(["HELP COMMAND *"]) ?? [""];
  commands = Array.from(list.matchAll(/^300- [ D](\S+) +(.*)$/gm), match => match.slice(1));
}
