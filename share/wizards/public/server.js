// What pages ask the server. Its texts are ISO 8859-1, but letters which that lacks are UTF-8, and so are the
// names of files.

const bytes = text => Uint8Array.from(Array.from(text).flatMap(letter =>
  letter <= "\xff" ? letter.charCodeAt(0) : Array.from(new TextEncoder().encode(letter))));
const utf8 = /[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}|[\xf0-\xf4][\x80-\xbf]{3}/g;
const readable = data => Array.from(new Uint8Array(data), byte => String.fromCharCode(byte)).join("")
  .replace(utf8, letter => new TextDecoder().decode(bytes(letter)));
export const escaped = text => Array.from(bytes(text), byte => "%" + byte.toString(16).padStart(2, "0")).join("");

async function ask(address, options) {
  const reply = await fetch(address, options);
  if (reply.status >= 500) throw new Error(reply.statusText);  // a proxy, for a program that does not answer
  return {status: reply.status, text: readable(await reply.arrayBuffer())};
}

// Runs command lines one after the other; they share their variables. Gives the reply to each, or null when
// nobody is logged in. Whoever aborts the signal stops them.
export async function run(lines, signal) {
  const {status, text} = await ask("/CMD/XML", {method: "POST", body: bytes(lines.join("\n") + "\n"), signal});
  if (status === 403) return null;
  return Array.from(text.matchAll(/<result>([^]*?)<\/result>\n(?=<result>|<success>)/g), match => match[1]);
}

// Gives "" for success, else what to tell the visitor.
export async function logIn(user, password) {
  const {text} = await ask(`/Login/userpass/${escaped(user)}/${escaped(password)}`);
  const result = text.match(/<result>(\d)<\/result>/)?.[1];
  if (result === "0") return "";
  return result === "4" ? "This server has no session for you." : "Name and password do not match.";
}

// An address that a link asks to go to, as long as it lies on this server.
export function sameSite(address, otherwise = "/") {
  try {
    const target = new URL(address || otherwise, location.origin);
    return target.origin === location.origin ? target.pathname + target.search : otherwise;
  } catch {
    return otherwise;
  }
}
