#!/usr/bin/env python3
"""The start page in a browser: the sample volume turns with the hand, modes change, commands answer."""

import math
import re
import sys

import dicom
from browser import Browser
from volumes import nifti, numbers
from zemtal_server import Server, check, wait_until

# The brightness of the picture in the middle of the page, in 64 x 64 places.
LOOK = """(() => {
  const canvas = document.querySelector("canvas"), small = new OffscreenCanvas(64, 64).getContext("2d");
  small.drawImage(canvas, 0, 0, 64, 64);
  return Array.from(small.getImageData(0, 0, 64, 64).data).filter((_, i) => i % 4 === 0);
})()"""

# The brightness at a place of the page.
GREY = """((x, y) => {
  const canvas = document.querySelector("canvas"), copy = new OffscreenCanvas(canvas.width, canvas.height);
  copy.getContext("2d").drawImage(canvas, 0, 0);
  return copy.getContext("2d").getImageData(x, y, 1, 1).data[1];
})"""


def ball(x, y, z):
    return max(1000 - 8 * ((x - 12) ** 2 + (y - 12) ** 2 + (z - 12) ** 2), 0)


def differs(a, b):
    return sum(abs(x - y) > 16 for x, y in zip(a, b)) > 40


def wait_for_other(browser, before):
    """The picture that follows, once it has come to rest and clearly differs."""
    last = before
    for _ in range(120):
        browser.run("new Promise(done => setTimeout(done, 500))")
        now = browser.run(LOOK)
        if now == last and differs(before, now):
            return now
        last = now
    raise AssertionError(f"the picture stays the same; {browser.problems}")


def open_session(browser, server, command):
    session = re.match("300 ([0-9a-f]{32}) ", server.line().reply(command))[1]
    browser.open(f"http://127.0.0.1:{server.port}/wizards/?session{server.port:05d}={session}")


def log_in(browser, server):
    open_session(browser, server, "SESSION_SHOW")
    browser.wait_for("document.querySelector('h1')?.textContent === 'Head'")


def look(browser, server):
    address = f"http://127.0.0.1:{server.port}"
    # When a proxy answers for a program that has gone, the password is not to blame.
    browser.open(address + "/wizards/public/login.html")
    browser.wait_for("document.readyState === 'complete' && document.querySelector('form') !== null")
    browser.run("""{
      window.fetch = async () => new Response("Bad Gateway", {status: 502});
      const form = document.querySelector("form");
      form.user.value = "ann";
      form.requestSubmit();
    }""")
    browser.wait_for("document.querySelector('.bad').textContent === 'The server does not answer.'")
    browser.open(address + "/")
    browser.wait_for("document.querySelector('#stranger') && !document.querySelector('#stranger').hidden")
    browser.problems.clear()  # that a stranger was refused
    log_in(browser, server)
    picture = wait_for_other(browser, [0] * 4096)
    browser.drag((400, 300), (600, 320))
    picture = wait_for_other(browser, picture)
    browser.drag((400, 300), (500, 250), button="right")
    picture = wait_for_other(browser, picture)

    browser.run("{const menu = document.querySelector('#mode'); menu.value = 7; menu.dispatchEvent(new Event('change'))}")
    wait_for_other(browser, picture)
    line = server.line()
    mode = "$root.renderer[$root.view.Main.getrenderer(-1)].rendermodenum"
    wait_until(lambda: numbers(line, mode) == [7], "the menu does not set the mode")

    browser.run("document.querySelector('textarea').focus()")
    browser.type("CECHO ${6 * 7} <b>")
    browser.press("Enter", 13)
    answers = "document.querySelector('#answers').textContent"
    browser.wait_for(f"{answers}.includes('303 O.K. 42 <b>')")

    # An example as the help has it: its commands share their variables, its answers are none.
    browser.type("    > DECLARE int $edge\n    303 O.K. Variables created.\n    > CECHO ${$edge = 5, $edge * 9}")
    browser.press("Enter", 13)
    browser.wait_for(f"{answers}.endsWith('303 O.K. 45\\n')")
    browser.press("Escape", 27)  # clears the answers away

    # What would run for ever ends with the Escape key, and others are answered again.
    browser.type("! for_ever")
    browser.press("Enter", 13)
    browser.wait_for(f"{answers}.includes('Running')")
    browser.press("Escape", 27)
    browser.wait_for(f"{answers}.includes('Stopped')")
    check(line.command("CECHO on") == ["303 O.K. on"], "the command goes on")
    check(not browser.problems, browser.problems)


def slices(browser, server):
    """Each kind of slice is a click away and keeps its place; the wheel scrolls; the value under the pointer is read."""
    line = server.line()
    place = [400, 330]
    text = "document.querySelector('#{}').textContent"

    def choose(kind):
        browser.run(f"document.querySelector('#kinds [value=\"{kind}\"]').click()")
        browser.wait_for(f"document.querySelector('#kinds [value=\"{kind}\"]').ariaPressed === 'true'")

    def mouse(kind, x, y, **more):
        browser.call("Input.dispatchMouseEvent", type=kind, x=x, y=y, **more)

    choose("axial")
    check(browser.run(text.format("sides")).strip() == "ALPR", "seen from the feet")
    first = int(browser.run(text.format("slice-text")).split()[0])
    for _ in range(3):
        mouse("mouseWheel", *place, deltaX=0, deltaY=120)
    browser.wait_for(text.format("slice-text") + f" === '{first + 3} of 312'")
    # The picture follows what the page tells, also when the line was down at that moment.
    shown = "$root.func.mirel.globaltolocalmove($root.view.Main.cam.pos).z"
    before = wait_until(lambda: numbers(line, shown), "no slice")
    browser.run("""{
      const {fetch} = window;
      window.fetch = (address, ...more) => address === "/CMD/XML" ? Promise.reject(new TypeError) : fetch(address, ...more);
      setTimeout(() => window.fetch = fetch, 2000);  // what was sent before may wait for that
    }""")
    mouse("mouseWheel", *place, deltaX=0, deltaY=120)
    browser.wait_for(text.format("slice-text") + f" === '{first + 4} of 312'")
    wait_until(lambda: abs(numbers(line, shown)[0] - before[0]) > 0.9, "the picture stays behind")
    mouse("mouseWheel", *place, deltaX=0, deltaY=-120)
    browser.wait_for(text.format("slice-text") + f" === '{first + 3} of 312'")
    # What is read is what the picture shows there.
    greys = "$root.renderer[$root.view.Main.getrenderer(-1)].gwindow"
    line.command(f"CECHO ${{{greys}.max = 1020.0}}")

    def readout(x):
        """What is read at a place, once the picture and its window have arrived, too; others are directions."""
        value = int(browser.wait_for(text.format("readout")).split()[0])
        low, high = map(float, line.command(f"CECHO ${{{greys}.min}} ${{{greys}.max}}")[0].split()[2:])
        fits = abs(browser.run(f"{GREY}({x}, 330)") - 255 * (value - low) / (high - low)) < 8
        return (value,) if fits or value > 1000 else None

    values = set()
    for x in range(290, 470, 20):
        mouse("mouseMoved", 1, 690)  # away, so that nothing old is read
        browser.wait_for(text.format("readout") + " === ''")
        mouse("mouseMoved", x, 330)
        values.update(wait_until(lambda: readout(x), f"another grey at {x}"))
    check(len([value for value in values if value <= 1000]) > 2, f"bone, flesh and brain: {values}")
    # An answer that comes after the pointer has left is not shown at the next place.
    mouse("mouseMoved", 1, 690)
    browser.wait_for(text.format("readout") + " === ''")
    browser.run("""{
      const {fetch} = window, held = new Promise(done => window.release = done);
      window.fetch = (...request) => held.then(() => fetch(...request));
      window.texts = [];
      new MutationObserver(() => texts.push(document.querySelector('#readout').textContent))
        .observe(document.querySelector('#readout'), {childList: true});
    }""")
    for place_on_page in ((430, 330), (1, 690), (350, 330)):
        mouse("mouseMoved", *place_on_page)
    browser.run("release()")
    browser.wait_for("texts.some(text => text.includes('voxel 100 '))")
    check(not browser.run("texts.some(text => text.includes('voxel 144 '))"), "the value of another place")

    choose("coronal")
    choose("axial")
    browser.wait_for(text.format("slice-text") + f" === '{first + 3} of 312'")
    # Of clicks that follow each other faster than the program answers the last one counts, and a wheel that still
    # turns does not bring back what was there before.
    browser.run("for (const i of [2, 1, 2, 3]) document.querySelectorAll('#kinds button')[i].click()")
    for _ in range(5):
        mouse("mouseWheel", *place, deltaX=0, deltaY=120)
    browser.wait_for("document.querySelector('#kinds [value=\"sagittal\"]').ariaPressed === 'true'")
    browser.wait_for("!document.querySelector('#kinds .asked')")
    check(line.command("CECHO ${$root.func.vector.getmaxaxis($root.view.Main.cam.dir)}") == ["303 O.K. x-"],
          "the program shows another slice than the page")
    choose("axial")
    check(browser.run(text.format("sides")).strip() == "ALPR", "still seen from the feet")
    browser.wait_for(text.format("slice-text") + f" === '{first + 3} of 312'")

    # A window of another shape shows all of the head, too, in a slice of 176 x 225.6 mm.
    for width, height in ((400, 700), (900, 420), (1000, 700)):
        browser.call("Emulation.setDeviceMetricsOverride", width=width, height=height, deviceScaleFactor=1, mobile=False)
        shown = browser.wait_for("document.querySelector('canvas').clientWidth")
        check((shown == width) == (width < 960), "only in a wide window the controls stand beside the picture")
        wait_until(lambda: numbers(line, "$root.view.Main.size.x") == [shown], "the view does not follow")
        wait_until(lambda: min(numbers(line, "$root.view.Main.size.x / $root.view.Main.zoom / 176",
                                       "$root.view.Main.size.y / $root.view.Main.zoom / 225.6")) > 0.9, "parts are cut off")

    # Volumes that come and go under the pointer leave nothing behind.
    for number in range(20):
        for change in ("VOL_ADD small 99 99 99", "VOL_DEL small"):
            for x in range(420, 424):
                mouse("mouseMoved", x + number, 330)
            line.command(change)
    mouse("mouseMoved", 1, 690)
    browser.wait_for(text.format("readout") + " === ''")
    check(not browser.problems, browser.problems)

    choose("3d")
    mouse("mouseMoved", 368, 331)
    browser.wait_for(text.format("readout") + ".includes('class 34')")  # skin
    check(line.command("CECHO ${$root.view.Main.camgeometry}") == ["303 O.K. 0"], "a body again")


def flight(browser, server):
    """The hand takes hold of a flight through the volume where it is, not where the page saw it last, and looks around."""
    line = server.line()
    camera = "$root.view.Main.cam"
    place, direction = ([f"{camera}.{name}.{axis}" for axis in "xyz"] for name in ("pos", "dir"))
    line.command(f"CECHO .${{{camera}.pos = $root.func.mirel.localtoglobalmove(30, 100, 150)}}")
    for _ in range(40):
        line.command(f"CECHO ${{{place[0]} = {place[0]} + 2.0}}")
        browser.run("new Promise(done => setTimeout(done, 50))")
    before, ahead = numbers(line, *place), numbers(line, *direction)
    browser.drag((300, 300), (400, 300))
    wait_until(lambda: numbers(line, *direction) != ahead, "does not look around")
    browser.run("new Promise(done => setTimeout(done, 200))")
    check(math.dist(numbers(line, *place), before) < 40, "the flight goes on elsewhere")
    browser.run("document.querySelector('#reset').click()")
    wait_until(lambda: math.dist(numbers(line, *place), before) > 200, "not seen from outside")


def late_pictures(browser, server):
    """An exact picture that is long in decoding does not take the place of a newer one."""
    body = wait_for_other(browser, [0] * 4096)
    browser.run("""{
      const {createImageBitmap} = window, held = new Promise(done => window.release = done);
      window.exact = 0;
      window.createImageBitmap = async (...picture) => {
        const bitmap = await createImageBitmap(...picture);
        if (picture[0].type === 'image/png' && ++exact === 1) await held;
        return bitmap;
      };
    }""")
    server.line().command("CECHO ${$root.view.Main.changed |= 2}")
    browser.wait_for("exact > 0")
    browser.run("document.querySelector('#kinds [value=axial]').click()")
    wait_for_other(browser, body)
    browser.run("release(), new Promise(requestAnimationFrame).then(() => {})")
    check(differs(body, browser.run(LOOK)), "an old picture came back")
    browser.run("document.querySelector('#kinds [value=\"3d\"]').click()")
    browser.wait_for("document.querySelector('#kinds [value=\"3d\"]').ariaPressed === 'true'")


def take_turns(one, other, line):
    """Whoever goes on a moment after somebody else goes on from there, not from what the own page showed before."""
    number = "Number.parseInt(document.querySelector('#slice-text').textContent)"
    slice_at = "$root.func.mirel.globaltolocalmove($root.view.Main.cam.pos).z"
    side, zoom = "$root.view.Main.cam.pos.x", "$root.view.Main.zoom"

    def choose(kind):
        one.run(f"document.querySelector('#kinds [value=\"{kind}\"]').click()")
        for page in one, other:
            page.wait_for(f"document.querySelector('#kinds [value=\"{kind}\"]').ariaPressed === 'true'")

    def wheel(page, distance, **more):
        page.call("Input.dispatchMouseEvent", type="mouseWheel", x=250, y=250, deltaX=0, deltaY=distance, **more)

    choose("axial")
    first, (before,) = other.run(number), numbers(line, slice_at)
    for _ in range(10):
        wheel(one, 120)
    wait_until(lambda: abs(numbers(line, slice_at)[0] - before) > 9.5, "no other slice")
    wheel(other, 120)
    for page in one, other:
        page.wait_for(f"{number} === {first + 11}")
    other.run("new Promise(done => setTimeout(done, 300))")  # the hand rests
    place, size = numbers(line, side, zoom)
    wheel(one, -240, modifiers=2)  # with Ctrl
    wait_until(lambda: numbers(line, zoom)[0] > 1.2 * size, "not magnified")
    other.drag((200, 200), (260, 200))
    wait_until(lambda: abs(numbers(line, side)[0] - place) > 5, "not moved")
    check(numbers(line, zoom)[0] > 1.2 * size, "as small as before")
    choose("3d")


def share(browser, server):
    """The picture fits the window that somebody uses; the page shows what others load."""
    line = server.line()

    def size_of(page):
        return page.run("(({clientWidth, clientHeight}) => [clientWidth, clientHeight])(document.querySelector('canvas'))")

    def wait_for_shape(page):
        width, height = size_of(page)
        shape = "$root.view.Main.size.x * 1000 / $root.view.Main.size.y"
        wait_until(lambda: numbers(line, shape) == [width * 1000 // height], f"never {width} x {height}")

    with Browser(500, 557) as narrow:
        log_in(narrow, server)
        wait_for_shape(narrow)
        # Whose window has another shape reads the same at the same place of the picture.
        larger = min(wide / small for small, wide in zip(size_of(narrow), size_of(browser)))
        for page, right in ((narrow, 60), (browser, 60 * larger)):
            width, height = size_of(page)
            page.call("Input.dispatchMouseEvent", type="mouseMoved", x=width / 2 + right, y=height / 2)
        voxel = "document.querySelector('#readout').textContent.match(/voxel ([0-9]+ [0-9]+ [0-9]+)/)?.[1]"
        places = lambda: [[int(number) for number in page.wait_for(voxel).split()] for page in (narrow, browser)]
        wait_until(lambda: max(abs(a - b) for a, b in zip(*places())) <= 2, "another place is read")
        take_turns(browser, narrow, line)
        browser.call("Input.dispatchMouseEvent", type="mouseMoved", x=1, y=690)
        browser.call("Input.dispatchMouseEvent", type="mouseMoved", x=400, y=300)
        wait_for_shape(browser)

    # A cut of the volume before that comes late leaves the next one whole.
    browser.run("""{
      const {requestAnimationFrame} = window, held = [];
      window.requestAnimationFrame = send => held.push(send);
      window.release = () => {
        window.requestAnimationFrame = requestAnimationFrame;
        held.forEach(send => requestAnimationFrame(send));
      };
      const cut = document.querySelector('#cut');
      cut.value = 0.9;
      cut.dispatchEvent(new Event('input'));
    }""")
    for name in ("ball.nii", "another.nii"):
        (server.work / name).write_bytes(nifti(24, ball))
    line.command("LOAD ball.nii")
    browser.run("""(async () => {
      const time = milliseconds => new Promise(done => setTimeout(done, milliseconds));
      await time(2000);
      release();
      await time(1000);
    })()""")
    browser.wait_for("document.querySelector('h1').textContent === 'ball.nii'")
    browser.wait_for(f"{LOOK}.some(brightness => brightness > 40)")
    browser.wait_for("document.querySelector('#cut').value === '0'")
    # However its voxels are stored, whoever wants to see all of it again sees it from the front.
    browser.drag((300, 300), (700, 300))
    browser.run("document.querySelector('#reset').click()")
    wait_until(lambda: numbers(line, "$root.view.Main.cam.dir.y")[0] > 0.8, "seen from behind")
    wait_until(lambda: numbers(line, "$root.renderer[$root.view.Main.getrenderer(-1)].frontcut") == [0], "still cut")

    # Slices show directions as colours, which greys are not, and "gradlite" draws no contours: better to be told than to
    # guess what a picture means, or to wait for one.
    for menu, name, notice in (("type", "Greyplane", ""), ("mode", "NORMRGB", "holds grey values"),
                               ("type", "gradlite", ""), ("mode", "KES", "needs the renderer Grey")):
        browser.wait_for(f"""!document.querySelector('#{menu}').disabled &&
          Array.from(document.querySelectorAll('#{menu} option')).some(option => option.text === '{name}')""")
        browser.run(f"""{{const menu = document.querySelector('#{menu}');
          menu.selectedIndex = Array.from(menu.options).findIndex(option => option.text === '{name}');
          menu.dispatchEvent(new Event('change'))}}""")
        browser.wait_for(f"(({{hidden, textContent}}) => (hidden ? '' : textContent).includes('{notice}'))"
                         "(document.querySelector('#notice'))")
    check(browser.run("document.querySelector('#mode').selectedOptions[0].disabled"), "offered all the same")

    # A hand that still turns the volume before does not aim the view at the next one.
    browser.run("document.querySelector('textarea').focus()")
    browser.type("LOAD ./another.nii")
    browser.press("Enter", 13)
    browser.drag((400, 300), (500, 350), steps=40)
    browser.wait_for("document.querySelector('#type').selectedOptions[0].text === 'Grey'")

    # Nor has the next one the greys of this, when it comes just before somebody turns slices.
    (server.work / "bright.nii").write_bytes(nifti(24, lambda *voxel: 5 * ball(*voxel)))
    browser.run("document.querySelector('#kinds [value=axial]').click()")
    browser.wait_for("document.querySelector('#kinds [value=axial]').ariaPressed === 'true'")
    browser.run("""{
      const {fetch} = window, text = bytes => new TextDecoder().decode(bytes);
      window.fetch = (address, options) => {
        if (!options?.body || !text(options.body).includes('slice coronal')) return fetch(address, options);
        window.fetch = fetch;
        return fetch(address, {...options, body: 'LOAD ./bright.nii\\n' + text(options.body) + '! generic/view/follow\\n'});
      };
      document.querySelector('#kinds [value=coronal]').click();
    }""")
    browser.wait_for("document.querySelector('h1').textContent === 'bright.nii'")
    wait_until(lambda: numbers(line, "$root.renderer[$root.view.Main.getrenderer(-1)].gwindow.max")[0] > 3000, "other greys")

    # Whoever loads a single picture sees it, not only that it is listed.
    dicom.write(server.work / "picture.dcm", [20 * i for i in range(100)], 10, 10, 1)
    browser.run("document.querySelector('textarea').focus()")
    browser.type("LOAD ./picture.dcm")
    browser.press("Enter", 13)
    browser.wait_for("document.querySelector('header p').textContent.startsWith('10 × 10 × 1 ')")
    # Also when it was loaded elsewhere.
    dicom.write(server.work / "another.dcm", [20 * i for i in range(144)], 12, 12, 2)
    line.command("LOAD ./another.dcm")
    browser.wait_for("document.querySelector('header p').textContent.startsWith('12 × 12 × 1 ')")
    browser.wait_for("document.querySelector('#kinds [value=axial]').ariaPressed === 'true'")

    # Some X-rays show their smallest values white. The handles say so, and down is darker there, too.
    dicom.write(server.work / "inverted.dcm", [20 * i for i in range(169)], 13, 13, 3, g0028_0004="MONOCHROME1")
    line.command("LOAD ./inverted.dcm")
    browser.wait_for("document.querySelector('#window input').ariaLabel === 'White up to'")
    browser.wait_for(f"{GREY}(400, 200) > 100")
    black = "$root.renderer[$root.view.Main.getrenderer(-1)].gwindow.max"
    (before,) = numbers(line, black)
    browser.drag((400, 200), (400, 230), button="right")
    wait_until(lambda: numbers(line, black)[0] < before - 100, "the page does not darken the picture")


def several_views(browser, server):
    """Buttons and what is typed work on the view that the page shows, also when another one is the current one."""
    line = server.line()
    across = "$root.view.{}.cam.dir.x * $root.view.{}.cam.dir.x"
    line.command("VIEW_ADD other")
    line.command("VIEW_SET other")
    browser.run("document.querySelector('#kinds [value=sagittal]').click()")
    wait_until(lambda: numbers(line, across.format("Main", "Main"))[0] > 0.9, "the view of the page stays as it is")
    check(numbers(line, across.format("other", "other"))[0] < 0.9, "another view is turned")
    current = "CECHO ${$root.view.current.name}"
    check(line.command(current) == ["303 O.K. other"], "another view is the current one")

    def type_line(text):
        browser.run("document.querySelector('textarea').focus()")
        browser.type(text + "\nCECHO ${6 * 7} done")
        browser.press("Enter", 13)
        answers = "document.querySelector('#answers')"
        browser.wait_for(f"{answers}.textContent.endsWith('42 done\\n')")
        browser.run(f"{answers}.replaceChildren()")

    type_line("CECHO ${$root.view.current.zoom = 17.0}")
    for name, seen in ("Main", 17), ("other", None):
        check((numbers(line, f"$root.view.{name}.zoom") == [17]) == bool(seen), f"typed: the view {name}")
    check(line.command(current) == ["303 O.K. other"], "what is typed chooses a view for others")
    type_line("VIEW_SET other")
    type_line("CECHO ${$root.view.current.zoom = 18.0}")
    check(numbers(line, "$root.view.other.zoom") == [18], "the view that was typed is forgotten")
    type_line("VIEW_SET Main")
    line.command("VIEW_SET other")
    browser.type("RETURN 0")
    browser.press("Enter", 13)
    browser.wait_for("document.querySelector('#answers').textContent.includes('Returning')")
    check(line.command(current) == ["303 O.K. other"], "RETURN leaves others the view of the page")
    type_line("VIEW_SET Main")
    check(line.command(current) == ["303 O.K. Main"], "the view that was typed is not the current one")
    line.command("VIEW_SET other")
    # What others load is seen in both.
    (server.work / "shared.nii").write_bytes(nifti(21, ball))
    check(line.command("LOAD shared.nii") == ["303 O.K. File loaded."], "no volume")
    browser.wait_for("/^1[01] of 21$/.test(document.querySelector('#slice-text').textContent)")
    middle = "$root.func.mirel.globaltolocalmove($root.view.other.cam.pos)"
    wait_until(lambda: max(abs(at) for at in numbers(line, *(f"{middle}.{axis}" for axis in "xyz"))) < 100, "seen from afar")
    # Also when a script has seen it first, in a view of its own.
    (server.work / "large.nii").write_bytes(nifti(61, lambda x, y, z: ball(x - 30, y - 30, z - 30)))
    for command in "VIEW_SET other", "LOAD large.nii", "VIEW_SAVE large.ppm", "VIEW_SET Main":
        check(line.command(command)[0][0] == "3", command)
    browser.wait_for("/^(18|19|20) of 61$/.test(document.querySelector('#slice-text').textContent)")
    # Unless the script has chosen there what is to be seen.
    (server.work / "turned.nii").write_bytes(nifti(45, lambda x, y, z: ball(x - 20, y - 20, z - 20)))
    check(line.command("! turned") == ["303 O.K. Macro turned done rc=0."], "no volume in both views")
    browser.wait_for("document.querySelector('h1').textContent === 'turned.nii'")
    check(numbers(line, across.format("Main", "Main"))[0] < 0.1, "the page takes back what a script has chosen")
    browser.run("document.querySelector('#kinds [value=sagittal]').click()")
    browser.wait_for("document.querySelector('#kinds [value=sagittal]').ariaPressed === 'true'")
    line.command("VIEW_DEL other")


def lying(browser, server):
    """However a patient lay and was cut into slices: what is bright in the left of the head is seen there."""
    line = server.line()
    series = {"prone": ([-1, 0, 0], [0, -1, 0], [0, 0, 2]), "sagittal": ([0, 1, 0], [0, 0, -1], [-2, 0, 0]),
              "coronal": ([1, 0, 0], [0, 0, -1], [0, 2, 0])}
    for name, (across, down, onwards) in series.items():
        (server.work / name).mkdir()
        for z in range(12):
            def place(x, y):
                return [across[i] * (x - 11.5) + down[i] * (y - 11.5) + onwards[i] * (z - 5.5) for i in range(3)]

            pixels = [1000 + x + y if min(place(x, y)[::2]) > 2 else x for y in range(24) for x in range(24)]
            dicom.write(server.work / name / f"{name}{z}.dcm", pixels, 24, 24, f"{name}{z}", g0020_0032=place(0, 0),
                        g0020_0037=[float(part) for part in across + down], g0028_0030=[1.0, 1.0], g0020_0013=z)
        line.command(f"LOAD {server.work}/{name}")
        # The page may still show the series before.
        browser.wait_for(f"document.querySelector('h1').textContent === '{name}0.dcm' && "
                         "document.querySelector('header p').textContent.startsWith('24 × 24 × 12 ')")
        for kind in ("axial", "coronal"):
            browser.run(f"document.querySelector('#kinds [value=\"{kind}\"]').click()")
            browser.wait_for(f"document.querySelector('#kinds [value=\"{kind}\"]').ariaPressed === 'true'")
        sides = browser.run("document.querySelector('#sides').textContent")
        check(sides.strip() == "HLFR", f"{name}: {sides}")
        browser.wait_for(f"{GREY}(600, 150) > 100 && {GREY}(400, 150) < 100 && {GREY}(600, 400) < 100")
        browser.run("document.querySelector('#kinds [value=\"3d\"]').click()")
        browser.wait_for("document.querySelector('#kinds [value=\"3d\"]').ariaPressed === 'true'")
        ahead = "$root.func.mirel.globaltopatient($root.view.Main.cam.dir).y"
        browser.drag((300, 300), (700, 300))
        wait_until(lambda: numbers(line, ahead)[0] < 0.8, f"{name}: does not turn")
        browser.run("document.querySelector('#reset').click()")
        wait_until(lambda: numbers(line, ahead)[0] > 0.8, f"{name}: not seen from the front")
        line.command("VOL_DEL .")

    # Single pictures are seen from their broad side, also when slices across it were shown before.
    sides = "(({hidden, textContent}) => hidden ? '' : textContent.trim())(document.querySelector('#sides'))"
    pixels = [1000 + 37 * i % 500 for i in range(576)]
    place = {"g0020_0032": [0.0, 0.0, 0.0], "g0020_0037": [0.0, 1.0, 0.0, 0.0, 0.0, -1.0]}
    for name, attributes, shown in (("overview", place, "HPFA"), ("film", {}, "")):
        browser.run("document.querySelector('#kinds [value=axial]').click()")
        browser.wait_for("document.querySelector('#kinds [value=axial]').ariaPressed === 'true'")
        dicom.write(server.work / f"{name}.dcm", pixels, 24, 24, name, g0028_0030=[10.0, 10.0], **attributes)
        line.command(f"LOAD ./{name}.dcm")
        browser.wait_for(f"document.querySelector('h1').textContent === '{name}.dcm' && {sides} === '{shown}' && "
                         "document.querySelector('#slice-text').textContent === '1 of 1'")
        for at in range(300, 500, 25):
            browser.call("Input.dispatchMouseEvent", type="mouseMoved", x=1, y=690)
            browser.wait_for("document.querySelector('#readout').textContent === ''")
            browser.call("Input.dispatchMouseEvent", type="mouseMoved", x=at, y=at)
            seen = browser.wait_for("document.querySelector('#readout').textContent")
            check(("mm" in seen) == bool(shown), seen)
            if shown:  # the file says where the middles of its voxels lie
                x, y, back, feet = map(float, re.search(r"voxel (\d+) (\d+) 0 .* P (\S+) +F (\S+)", seen).groups())
                check(max(abs(back - 10 * x), abs(feet - 10 * y)) <= 5.1, seen)
        line.command("VOL_DEL .")


def watcher(server):
    """Who may only watch sees the picture, and nothing to change it with."""
    with Browser(600, 357) as guest:
        open_session(guest, server, "SESSION_ADD -v guest")
        guest.wait_for("document.querySelector('main') && !document.querySelector('main').hidden")
        guest.wait_for(f"{LOOK}.some(brightness => brightness > 40)")
        check(guest.run("document.querySelector('#controls').hidden && document.querySelector('#console').hidden"),
              "no controls")


def late(binary):
    """What was loaded before anybody watched is shown as suits it, too."""
    with Server(binary) as server, Browser(600, 357) as browser:
        server.line().command("LOAD data/letters.3d32")
        open_session(browser, server, "SESSION_SHOW")
        browser.wait_for("document.querySelector('#type')?.selectedOptions[0]?.text === 'Greyplane'")
        # The next program on that port does not know the page, which then says how to come in.
        browser.call("Network.clearBrowserCookies")
        for hidden in ("true", "false"):
            browser.run(f"Object.defineProperty(document, 'hidden', {{value: {hidden}, configurable: true}});"
                        "document.dispatchEvent(new Event('visibilitychange'))")
        browser.wait_for("document.querySelector('#stranger') && !document.querySelector('#stranger').hidden")


def emptied(binary):
    """What comes into a view without a volume is seen there, wherever the camera was left, also when another one is the
    current one."""
    with Server(binary) as server, Browser(600, 357) as browser:
        line = server.line()
        (server.work / "ball.nii").write_bytes(nifti(24, ball))
        for command in ("LOAD ball.nii", "! generic/view/present coronal", "CECHO ${$root.view.Main.cam.pos.y = 900.0}", "VOL_DEL ."):
            line.command(command)
        open_session(browser, server, "SESSION_SHOW")
        browser.wait_for("document.querySelector('h1')?.textContent === 'No volume'")
        for command in "VIEW_ADD other", "VIEW_SET other", "LOAD ball.nii":
            line.command(command)
        browser.wait_for(f"{LOOK}.some(brightness => brightness > 40)")


def without_volume(binary):
    """The reason why a file was refused is not lost among errors that the page causes. What is loaded later appears."""
    with Server(binary, "nosuch.nii") as server, Browser(1000, 557) as browser:
        open_session(browser, server, "SESSION_SHOW")
        browser.wait_for("document.querySelector('h1')?.textContent === 'No volume'")
        check("Cannot load nosuch.nii" in browser.run("document.querySelector('header p').textContent"), "the page says why")
        # Once the picture has come to rest the page looks again.
        browser.run("new Promise(done => new MutationObserver(() => done()).observe(document.querySelector('#series'), {childList: true}))")
        for name in "größer łódź.nii", "ball.nii":
            (server.work / name).write_bytes(nifti(24, ball))
        browser.run("document.querySelector('textarea').focus()")
        browser.type('LOAD "größer łódź.nii"')
        browser.press("Enter", 13)
        browser.wait_for("document.querySelector('h1').textContent === 'größer łódź.nii'")
        server.line().command("! generic/view/present axial")
        browser.wait_for("document.querySelector('#slice-text').textContent.endsWith(' of 24')")
        browser.wait_for(f"{LOOK}.some(brightness => brightness > 40)")
        for x in 5, 368:  # beside the ball and on it
            browser.call("Input.dispatchMouseEvent", type="mouseMoved", x=x, y=300)
        browser.wait_for("document.querySelector('#readout').textContent")
        # A view may show another volume than the current one: its grey values are read.
        line = server.line()
        line.command("CECHO ${$root.vol.current.name = \"ball\"}")
        for command in "LOAD ball.nii", "MARKGC 0 7":
            line.command(command)
        browser.wait_for("document.querySelector('#readout').textContent.startsWith('7 ')")
        line.command("CECHO ${$root.renderer[$root.view.Main.getrenderer(0)].field = \"ball\"}")
        browser.wait_for("/^[5-9]\\d\\d   voxel/.test(document.querySelector('#readout').textContent)")
        # Lines that were pasted together do as they say, however much room they take.
        browser.run("""{
          const input = document.querySelector('textarea');
          input.focus();
          input.value = 'VOL_SET ball\\n! generic/view/present coronal\\nUSLEEP 500000';
          input.dispatchEvent(new Event('input'));
        }""")
        browser.run("new Promise(requestAnimationFrame).then(() => {})")
        browser.press("Enter", 13)
        browser.wait_for("document.querySelector('h1').textContent === 'ball'")
        browser.wait_for("document.querySelector('#kinds [value=coronal]').ariaPressed === 'true'")
        errors = server.error_text()
        check("Cannot load nosuch.nii" in errors and "while parsing" not in errors, errors)


def patients(binary):
    """The page names the patient before the series, and tells of volumes that no LOAD brought what it would answer."""
    server = Server(binary, "first", macros={"film": "CECHO ${$root.view.Main.zoom = $root.view.Main.zoom * 1.001}\n"})
    for folder, name, places in (("first", "Müller-Lüdenscheidt^Anna Katharina Theodora Wilhelmine^^^", (0, 1, 3, 4, 5)),
                                 ("second", "Gräßlich^Zoë", range(5))):
        (server.work / folder).mkdir()
        named = {"0008,0005": dicom.element("0008,0005", "CS", b"ISO_IR 100"),
                 "0010,0010": dicom.element("0010,0010", "PN", name.encode("latin-1"))}
        for z in places:
            dicom.write(server.work / folder / f"{z}.dcm", [z] * 64, 8, 8, z, g0008_103e="Thorax pa", further=named,
                        g0020_0037=[1, 0, 0, 0, 1, 0], g0020_0032=[0, 0, z], g0028_0030=[1.0, 1.0])
    text = "document.querySelector('#{}')?.textContent"
    with server, Browser(360, 640) as browser:
        open_session(browser, server, "SESSION_SHOW")
        browser.wait_for(text.format("patient") + " === 'Müller-Lüdenscheidt, Anna Katharina Theodora Wilhelmine'")
        check(browser.run(text.format("series")) == "Thorax pa", "the series")
        check(browser.run(text.format("faults")) == "Parts are missing; the log tells which.", "a slice is missing")
        top = browser.run("document.querySelector('#kinds').getBoundingClientRect().top")
        check(top < 180, f"a long name pushes the buttons to {top}")
        browser.run("document.querySelector('textarea').focus()")
        browser.type("LOAD -R second/0.dcm")
        browser.press("Enter", 13)
        browser.wait_for(text.format("patient") + " === 'Gräßlich, Zoë'")
        check(browser.run(text.format("faults")) == "", "nothing is missing")
        # Also while the picture moves all the time, and somebody else goes on to another patient.
        line = server.line()
        line.command("TIMER_ADD -s 0.05 ! film")
        browser.run("new Promise(done => setTimeout(done, 2000))")  # what was there before has come to rest
        line.command("LOAD -R first")
        browser.wait_for(text.format("patient") + ".startsWith('Müller-Lüdenscheidt')")
        check(browser.run(text.format("faults")) == "Parts are missing; the log tells which.", "the faults of another patient")


def main():
    macros = {"for_ever": ": again\nCECHO x\nGOTO again\n",
              "turned": "VIEW_SET other\nLOAD turned.nii\n! generic/view/present 3d\nVIEW_SET Main\n! generic/view/slice coronal\n"}
    with Server(sys.argv[1], sample=True, macros=macros) as server, Browser(1000, 557) as browser:
        look(browser, server)
        flight(browser, server)
        late_pictures(browser, server)
        slices(browser, server)
        share(browser, server)
        several_views(browser, server)
        lying(browser, server)
        watcher(server)
    late(sys.argv[1])
    emptied(sys.argv[1])
    without_volume(sys.argv[1])
    patients(sys.argv[1])


if __name__ == "__main__":
    main()
