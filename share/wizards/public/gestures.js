// What hands do on an element: drags with each button, one finger or two, the wheel, keys.
//
// `on` has stroke(dx, dy) for one finger, drag(dx, dy), dragRight(dx, dy), dragShift(dx, dy), move(dx, dy),
// magnify(factor, x, y) and roll(angle) for two fingers, wheel(distance, x, y), step(right, down) for arrow keys,
// point(x, y) for a pointer that only looks, leave(), rest() and reset(). Distances are in pixels of the page,
// places are measured from the element's middle.

// Gives the notches by which a wheel turned: some 100 pixels each. Touchpads glide in small steps.
export function notches() {
  let rest = 0;
  return distance => {
    if (Math.abs(distance) >= 50) return Math.sign(distance) * Math.max(Math.round(Math.abs(distance) / 110), 1);
    rest += distance / 25;
    const whole = Math.trunc(rest);
    rest -= whole;
    return whole;
  };
}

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
    const action = event.pointerType === "touch" ? "stroke" : event.button > 0 ? "dragRight" :
                   event.shiftKey || event.ctrlKey ? "dragShift" : "drag";
    fingers.set(event.pointerId, {at: fromMiddle(event), action});
  });

  element.addEventListener("pointermove", event => {
    const finger = fingers.get(event.pointerId);
    if (!finger) {
      on.point(...fromMiddle(event));
      return;
    }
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

  element.addEventListener("pointerleave", () => on.leave());

  element.addEventListener("wheel", event => {
    event.preventDefault();
    const distance = event.deltaY * (event.deltaMode ? 40 : 1);  // some browsers count lines instead of pixels
    const pinch = Math.abs(distance) < 50 ? 6 : 1;  // touchpads report one as a wheel with Ctrl
    if (event.ctrlKey) on.magnify(Math.exp(-distance * pinch * 0.0015), ...fromMiddle(event));
    else on.wheel(distance, ...fromMiddle(event));
  }, {passive: false});

  element.addEventListener("contextmenu", event => event.preventDefault());
  element.addEventListener("dblclick", () => on.reset());

  const keys = {
    ArrowLeft: () => on.step(-1, 0), ArrowRight: () => on.step(1, 0),
    ArrowUp: () => on.step(0, -1), ArrowDown: () => on.step(0, 1),
    PageUp: () => on.step(0, -10), PageDown: () => on.step(0, 10),
    "+": () => on.magnify(1.1, 0, 0), "-": () => on.magnify(1 / 1.1, 0, 0), Home: () => on.reset(),
  };
  element.addEventListener("keydown", event => {
    if (!keys[event.key] || event.altKey || event.metaKey || event.ctrlKey) return;
    event.preventDefault();
    keys[event.key]();
  });
}
