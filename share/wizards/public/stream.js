// The pictures of a view as they come: an endless reply whose parts are JPEG files.

const boundary = new TextEncoder().encode("--ws3458rtcfigh\r\n");
const headerEnd = [13, 10, 13, 10];

function find(bytes, pattern, from) {
  for (let at = from; (at = bytes.indexOf(pattern[0], at)) >= 0; ++at) {
    if (at + pattern.length > bytes.length) return -1;
    if (pattern.every((byte, i) => bytes[at + i] === byte)) return at;
  }
  return -1;
}

// Gives each part without its header. Ends with the reply.
async function* parts(reply) {
  let received = new Uint8Array();
  let searched = 0;
  for (const reader = reply.body.getReader(); ;) {
    const {value, done} = await reader.read();
    if (done) return;
    const joined = new Uint8Array(received.length + value.length);
    joined.set(received);
    joined.set(value, received.length);
    received = joined;
    for (let end; (end = find(received, boundary, searched)) >= 0; searched = 0) {
      const start = find(received, headerEnd, 0) + headerEnd.length;
      if (start >= headerEnd.length && start < end) yield received.slice(start, end - 2);
      received = received.slice(end + boundary.length);
    }
    searched = Math.max(received.length - boundary.length, 0);
  }
}

const patience = milliseconds => new Promise(done => setTimeout(done, milliseconds));

// Calls `show` with each new picture, but leaves out those that became old while the last one was shown, and
// `lost` when the server does not answer. Hidden pages leave the server alone.
export async function watch(address, show, lost) {
  let newest = null, showing = false;
  async function showNewest() {
    if (showing) return;
    showing = true;
    while (newest) {
      const data = newest;
      newest = null;
      await show(new Blob([data], {type: "image/jpeg"})).catch(() => {});
    }
    showing = false;
  }
  for (;;) {
    if (document.hidden) await new Promise(done => document.addEventListener("visibilitychange", done, {once: true}));
    const stop = new AbortController();
    const stopWhenHidden = () => document.hidden && stop.abort();
    document.addEventListener("visibilitychange", stopWhenHidden);
    let answered = false;
    try {
      const reply = await fetch(address, {signal: stop.signal, cache: "no-store"});
      if (reply.status === 403) return location.reload();  // another program, which does not know the visitor
      if (!reply.ok) throw new Error(reply.statusText);
      answered = true;
      for await (const data of parts(reply)) {
        newest = data;
        showNewest();
      }
    } catch {
      // The server has gone, a proxy has closed a quiet reply, or the page is hidden.
    }
    document.removeEventListener("visibilitychange", stopWhenHidden);
    if (!document.hidden) {
      if (!answered) lost();
      await patience(1000);
    }
  }
}
