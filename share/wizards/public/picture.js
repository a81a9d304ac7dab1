// The picture of the page. Streams send what is small; once nothing moves any more, the exact picture takes the place of
// the last one. Whichever takes how long: only the newest one is shown.

// Whether there is anything beside the cube in its corner.
function showsNothing(bitmap) {
  const small = new OffscreenCanvas(64, 64).getContext("2d");
  small.drawImage(bitmap, 0, 0, 64, 64);
  return !small.getImageData(0, 0, 64, 52).data.some((value, i) => i % 4 < 3 && value > 12);
}

export class Picture {
  #canvas;
  #address;
  #page;
  #newest = 0;  // its number
  #rest;
  #exact = new AbortController();
  #doubted = false;  // nobody has seen yet what a renderer or a mode shows

  // The page is told when a picture is shown(advice) and when the view has come to rest(). It says what to advise(nothing)
  // about one that shows nothing, or nothing that makes sense.
  constructor(canvas, address, page) {
    this.#canvas = canvas;
    this.#address = address;
    this.#page = page;
  }

  next(blob) {
    this.#refineLater();
    return this.#show(blob);
  }

  // On a slow line the exact picture, which is large, would hold up what the hand does.
  makeWay() {
    this.#exact.abort();
  }

  // The program draws in another way now. Pictures that are on their way prove nothing about that.
  doubt() {
    this.#doubted = true;
    ++this.#newest;
    this.#refineLater();
  }

  #refineLater() {
    clearTimeout(this.#rest);
    this.#exact.abort();
    this.#exact = new AbortController();
    this.#rest = setTimeout(async () => {
      const before = this.#newest, isProof = this.#doubted, {signal} = this.#exact;
      const blob = await fetch(this.#address, {signal, cache: "no-store"})
        .then(reply => reply.ok ? reply.blob() : null).catch(() => null);
      if (blob && this.#newest === before) this.#show(blob, isProof);
      this.#page.rest();
    }, 700);
  }

  async #show(blob, isProof = false) {
    const own = ++this.#newest;
    const bitmap = await createImageBitmap(blob);
    if (own !== this.#newest) return;
    const advice = isProof && this.#page.advise(showsNothing(bitmap));
    if (isProof) this.#doubted = Boolean(advice);
    this.#canvas.width = bitmap.width;
    this.#canvas.height = bitmap.height;
    this.#canvas.getContext("bitmaprenderer").transferFromImageBitmap(bitmap);
    this.#page.shown(advice);
  }
}
