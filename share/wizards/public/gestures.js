// What hands do on an element: one finger or the left button turns, the right button or two fingers move,
// the wheel or a pinch magnifies, Shift and a drag set the grey window.
//
// `on` has turn(dx, dy), move(dx, dy), magnify(factor, x, y), roll(angle), window(dx, dy), rest() and reset().
// Distances are in pixels of the page, places are measured from the element's middle.

export function listen(element, on) {
  const fingers = new Map();

  const fromMiddle = event => {
    const box = element.getBoundingClientRect();
    return [event.clientX - box.left - box.width / 2, event.clientY - box.top - box.height / 2];
  };

  function pair() {
    const [a, b] = [...fingers.values()].map(finger => finger.at);
    return {
      middle: [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2],
      distance: Math.hypot(b[0] - a[0], b[1] - a[1]),
      angle: Math.atan2(b[1] - a[1], b[0] - a[0]),
    };
  }

  element.addEventListener("pointerdown", event => {
    element.setPointerCapture(event.pointerId);
    const action = event.button > 0 ? "move" : event.shiftKey || event.ctrlKey ? "window" : "turn";
    fingers.set(event.pointerId, {at: fromMiddle(event), action});
  });

  element.addEventListener("pointermove", event => {
    const finger = fingers.get(event.pointerId);
    if (!finger) return;
    const before = fingers.size === 2 ? pair() : null;
    const [x, y] = finger.at;
    finger.at = fromMiddle(event);
    if (!before) {
      if (fingers.size === 1) on[finger.action](finger.at[0] - x, finger.at[1] - y);
      return;
    }
    const now = pair();
    on.move(now.middle[0] - before.middle[0], now.middle[1] - before.middle[1]);
    on.magnify(now.distance / (before.distance || 1), ...now.middle);
    on.roll(Math.atan2(Math.sin(now.angle - before.angle), Math.cos(now.angle - before.angle)));
  });

  for (const end of ["pointerup", "pointercancel"]) {
    element.addEventListener(end, event => {
      if (fingers.delete(event.pointerId) && !fingers.size) on.rest();
    });
  }

  element.addEventListener("wheel", event => {
    event.preventDefault();
    const lines = event.deltaMode ? 30 : 1;  // some browsers count lines instead of pixels
    const pinch = event.ctrlKey ? 6 : 1;     // how touchpads report one
    on.magnify(Math.exp(-event.deltaY * lines * pinch * 0.0015), ...fromMiddle(event));
  }, {passive: false});

  element.addEventListener("contextmenu", event => event.preventDefault());
  element.addEventListener("dblclick", () => on.reset());

  const keys = {
    ArrowLeft: () => on.turn(-20, 0), ArrowRight: () => on.turn(20, 0),
    ArrowUp: () => on.turn(0, -20), ArrowDown: () => on.turn(0, 20),
    "+": () => on.magnify(1.1, 0, 0), "-": () => on.magnify(1 / 1.1, 0, 0), Home: () => on.reset(),
  };
  element.addEventListener("keydown", event => {
    if (!keys[event.key] || event.altKey || event.metaKey || event.ctrlKey) return;
    event.preventDefault();
    keys[event.key]();
  });
}
