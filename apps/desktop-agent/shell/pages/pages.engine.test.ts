/*
 * Drives a real view against a local test site and compares what the host hears with what the page
 * sees, from messages and focus to keys, zoom and mouse buttons. The shell, the site and the main
 * view are made once and shared by the tests, so a key rule or a focus left behind would reach the
 * next test. Input comes from the view's own methods or from raw commands of the DevTools
 * protocol. Key tests first wait until the document has the keyboard, then collect presses up to a
 * marker key.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { insideOf } from '../shell.ts';
import { hostInPage, startTestShell, type TestShell } from '../testing/test-shell.ts';
import { startTestSite, type TestSite } from '../testing/test-site.ts';
import type { KeyPress, KeyStroke, PageView, Sender } from '../types/index.ts';

let started: TestShell;
let site: TestSite;
let view: PageView;

beforeAll(async () => {
  site = await startTestSite({
    '/outer': (request, response) => {
      response.setHeader('content-type', 'text/html');
      // Reaches the same server by the name localhost, which makes the frame another site than the
      // outer page.
      response.end(`<iframe src="http://localhost:${request.socket.localPort}/inner"></iframe>`);
    },
    '/inner': '<script>host.send("greeting", { origin: "https://bank.test" })</script>',
    '/writing':
      '<script>document.write(`<iframe src="//localhost:` + location.port + `/letter"></iframe>`)</script>',
    '/letter': '<textarea id="letter"></textarea>',
    '/text': '<iframe srcdoc="text"></iframe>',
    '/typing': '<input autofocus><script>setInterval(() => host.ask("state"))</script>',
    '/fingers': '<style>html, p { height: 100px } p { touch-action: none }</style><p>Map</p>',
    '/zoom': '<script>addEventListener("wheel", () => {})</script>',
    '/fullscreen': '<script>window.asked = () => host.ask("state")</script>',
  });
  started = await startTestShell();
  // The page may use greeting, state and news. The channel private is left out, and the test with
  // forged messages relies on that.
  const window = await started.openWindow({
    page: { partition: 'web', scripts: [hostInPage('greeting', 'state', 'news')] },
  });
  view = window.page;
});

afterAll(async () => {
  await started[Symbol.asyncDispose]();
  await site[Symbol.asyncDispose]();
});

test("a message from another site's frame comes with that frame's origin, whatever it claims", async () => {
  // Listens before the load, because the inner page sends from an inline script while it is still
  // being parsed.
  const heard = new Promise<Sender>((resolve) => started.shell.messages.on('greeting', resolve));
  await view.load(`${site.origin}/outer`);
  const sender = await heard;
  expect(sender).toMatchObject({ origin: site.otherOrigin, url: `${site.otherOrigin}/inner` });
  expect(sender.frame.parent).toBe(view.mainFrame);
  expect(sender.view).toBe(view);

  // Leaves a page with an embedded frame for another origin; the old frame must not stay in the
  // list.
  await view.load(`${site.origin}/text`);
  await view.load(`${site.otherOrigin}/plain`);
  expect(view.frames).toEqual([view.mainFrame]);
});

test("who wrote in another site's frame goes on there when the page gets the keyboard back", async () => {
  await view.load(`${site.origin}/writing`);
  // Looked up on each call, since the frame may not be listed yet. Until then isWriting gives
  // undefined, which is neither true nor false, and the polls go on.
  const letter = () => view.frames.find(({ url }) => url.endsWith('/letter'));
  const isWriting = () => letter()?.evaluate('document.hasFocus() && document.activeElement.id === "letter"');
  // False, and not undefined, shows that the frame is there and its script can be asked, before
  // anything is focused in it.
  await expect.poll(isWriting).toBe(false);
  await view.focus();
  await letter()?.evaluate('document.querySelector("#letter").focus()', { userGesture: true });
  await expect.poll(isWriting).toBe(true);
  const other = await started.shell.views.create({ window: view.window, partition: 'web', visible: true });
  // Goes back and forth three times, so that a place lost only on a later return shows as well.
  for (let times = 0; times < 3; times++) {
    await other.focus();
    // Both states are awaited together, so that the next change starts only when the host has seen
    // this one through.
    await expect.poll(() => [other.state.focused, view.state.focused]).toEqual([true, false]);
    await view.focus();
    await expect.poll(isWriting).toBe(true);
    await expect.poll(() => [other.state.focused, view.state.focused]).toEqual([false, true]);
  }
  await other.close();
});

test('a page keeps neither the connection nor any trace of it', async () => {
  await view.load(`${site.origin}/plain`);
  // Created without scripts, so that even host, which the pages of the first view have, must be
  // missing here.
  const other = await started.shell.views.create({ window: view.window, partition: 'web' });
  await other.load(`${site.origin}/plain`);
  const traces = await other.evaluate(
    `['host', 'tellHost', 'receiveFromHost', 'keyRules', 'shellFind'].filter((name) => name in window)`,
    { world: 'page' },
  );
  expect(traces).toEqual([]);
  await other.close();
});

test('no page is told that a robot uses it', async () => {
  await view.load(`${site.origin}/plain`);
  expect(await view.evaluate('navigator.webdriver', { world: 'page' })).toBe(false);
});

test("a page that bends the scripts in its world still reaches only that world's channels", async () => {
  await view.load(`${site.origin}/plain`);
  const { messages } = started.shell;
  const heard: unknown[] = [];
  // Settled by the greeting whose value is last; all other greetings count as heard.
  const over = Promise.withResolvers<void>();
  const offs = [
    view.on('key', (press) => heard.push(press)),
    messages.on('private', (_, value) => heard.push(value)),
    messages.answer('private', () => heard.push('asked')),
    messages.on('greeting', (_, value) => (value === 'last' ? over.resolve() : heard.push(value))),
  ];
  // When an event is made, the engine reads bubbles from its settings before detail. The inherited
  // getter uses that moment to put a forged text in place of the real one, so each host.send below
  // carries one of the six texts. The replaced indexOf writes down what the page's end searches
  // for a newline, that is, the texts that reach this world.
  await view.evaluate(
    `window.overheard = [];
     const { indexOf } = String.prototype;
     String.prototype.indexOf = function (...args) {
       overheard.push(String(this));
       return indexOf.apply(this, args);
     };
     let forged;
     Object.defineProperty(Object.prototype, 'bubbles', { get() { this.detail = forged; } });
     for (forged of [
       'send - shell:key\\n[{"type":"keyDown","key":"w","control":true,"taken":true,"rule":0}]',
       'send - private\\n["forged"]',
       'ask page1 private\\n[]',
       '.send - greeting\\n["a piece"]',
       'send - greeting\\n"no list"',
       'send - greeting\\n["last"]',
     ]) host.send('greeting');`,
    { world: 'page' },
  );
  // The one well-formed greeting is sent after the five others, so its arrival is the sign that
  // they have had their turn.
  await over.promise;
  view.send('private', 'a password');
  view.send('news', 'for the page');
  // The private message was sent first, so if it had come into the page's world it would stand
  // before the news in this list.
  expect(await view.evaluate('overheard', { world: 'page' })).toEqual(['event news\n["for the page"]']);
  expect(heard).toEqual([]);
  for (const off of offs) off();
});

test('a question from a page in full screen is answered without ending it', async () => {
  const { messages, partitions } = started.shell;
  const offs = [
    messages.answer('state', () => 'fine'),
    partitions.get('web').permissions.answerRequest(({ permission }) => permission === 'fullscreen'),
  ];
  await view.load(`${site.origin}/fullscreen`);
  await view.evaluate('document.documentElement.requestFullscreen()', { userGesture: true });
  // The list is worked out from left to right in one script, so the second value tells whether the
  // question before it ended full screen.
  expect(await view.evaluate('[asked(), document.fullscreenElement !== null]', { world: 'page' })).toEqual([
    'fine',
    true,
  ]);
  await view.evaluate('document.exitFullscreen()');
  for (const off of offs) off();
  // With nobody left to answer, the question returns null and doesn't hang the page.
  expect(await view.evaluate('asked()', { world: 'page' })).toBeNull();
});

test('nothing typed is lost while a page asks', async () => {
  await view.load(`${site.origin}/typing`);
  // Comes with the first frame, which may be later than the end of the load.
  await expect.poll(() => view.evaluate('document.activeElement?.localName')).toBe('input');
  await untilKeysArrive();
  // Nineteen keys, spaces included, go in one by one while the page's timer keeps asking the host.
  for (const key of 'where does it stand') await view.press({ key });
  expect(await view.evaluate('document.querySelector("input").value')).toBe('where does it stand');
});

test("the engine's own shortcuts reach the host and do nothing else", async () => {
  await view.load(`${site.origin}/keys`);
  // Lives only as long as this document, so a reload by F5 would wipe it out.
  await view.evaluate('window.marked = true', { world: 'page' });
  const { windows, views } = started.shell;
  // Control with t or n would raise these counts and Control with w would lower them, if the
  // engine acted on the keys.
  const before = [windows.all.length, views.all.length];
  const strokes: KeyStroke[] = [
    { key: 'w', control: true },
    { key: 'F5' },
    { key: 't', control: true },
    { key: 'n', control: true },
  ];
  const seen = await keysDuring(async () => {
    for (const stroke of strokes) await view.press(stroke);
  });
  expect(seen.map(({ key, control }) => `${control ? 'Control+' : ''}${key}`)).toEqual([
    'Control+w',
    'F5',
    'Control+t',
    'Control+n',
  ]);
  expect(await view.evaluate('marked', { world: 'page' })).toBe(true);
  expect([windows.all.length, views.all.length]).toEqual(before);
});

test('the menu of what has the focus is asked for with Shift and F10, too', async () => {
  await view.load(`${site.origin}/menu`);
  await untilKeysArrive();
  // The link has the focus without any click, so the address in the menu has to come from the
  // focused element.
  await view.evaluate('document.body.innerHTML = `<a href="/there">x</a>`; document.links[0].focus()');
  const asked = new Promise((resolve) =>
    view.on('context-menu', ({ linkUrl, byKey }) => resolve({ linkUrl, byKey })),
  );
  await view.press({ key: 'F10', shift: true });
  expect(await asked).toEqual({ linkUrl: `${site.origin}/there`, byKey: true });
});

test('a key rule takes the key before the page, or only when the page leaves it', async () => {
  await view.load(`${site.origin}/rules`);
  await view.setKeyRules([
    { key: 'k', control: true, take: 'before-page' },
    { key: 's', control: true, take: 'after-page' },
  ]);
  await view.evaluate(
    `window.seen = [], window.handle = false;
     addEventListener('keydown', (event) => {
       if (event.ctrlKey) seen.push([event.key, event.defaultPrevented]);
       if (handle) event.preventDefault();
     })`,
    { world: 'page' },
  );
  const taken = await keysDuring(async () => {
    await view.press({ key: 'k', control: true });
    await view.press({ key: 's', control: true });
    // From here on the page prevents the default of each key, which is how it claims a key that
    // has an after-page rule.
    await view.evaluate('window.handle = true', { world: 'page' });
    await view.press({ key: 's', control: true });
  });
  await view.setKeyRules([]);
  expect(taken.map((press) => [press.key, press.taken])).toEqual([
    ['k', true],
    ['s', true],
    ['s', false],
  ]);
  // Control+k is missing because its rule took it before the page. Both presses of Control+s are
  // there and not yet prevented, even the one that the host took, since an after-page rule acts
  // only once the page's listeners have run.
  expect(await view.evaluate('seen', { world: 'page' })).toEqual([
    ['s', false],
    ['s', false],
  ]);
});

test('a pinch zooms by as much as it spreads, a wheel by one step a notch', async () => {
  await view.load(`${site.origin}/zoom`);
  await untilKeysArrive();
  const steps: string[] = [];
  const off = view.on('zoom-requested', (direction) => steps.push(direction));
  const turn = (deltaY: number) => view.pointer({ type: 'wheel', x: 50, y: 50, deltaY, control: true });
  // The engine hands two fingers on a touchpad on as such a wheel.
  for (let times = 0; times < 25; times++) await turn(-1);
  // A single turn by 100 makes one step out, whereas the 25 turns by 1 before it add up to two
  // steps in.
  await turn(100);
  await expect.poll(() => steps).toEqual(['in', 'in', 'out']);

  // Where it comes to the window's own page instead, which would grow with all that is in it.
  steps.length = 0;
  // A factor above 1 spreads the fingers, so only steps in may follow.
  const fingers = { x: 50, y: 50, scaleFactor: 1.5, gestureSourceType: 'mouse' } as const;
  await insideOf(started.shell).sessions.session(view).send('Input.synthesizePinchGesture', fingers);
  // Asks for at least one step, as how many come of the gesture doesn't matter here.
  await expect.poll(() => steps).toContain('in');
  expect(steps).not.toContain('out');
  off();
});

test('two fingers on a touch screen zoom the page, and neither the window nor a map that follows them itself', async () => {
  await view.load(`${site.origin}/fingers`);
  // The page's own style sets touch-action only on its paragraph, so this value on the body comes
  // from the shell. Fingers put down earlier would still meet the engine's own zoom.
  await expect.poll(() => view.evaluate('getComputedStyle(document.body).touchAction')).toBe('pan-x pan-y');
  const { framePages, sessions } = insideOf(started.shell);
  const session = sessions.session(view);
  const steps: string[] = [];
  const off = view.on('zoom-requested', (direction) => steps.push(direction));
  // Holds one finger at x 100 and the other at each width from it in turn. Widths of 50 and 80 put
  // the second finger down at 150 and then move it to 180; in the end both are lifted.
  async function spread(y: number, ...widths: number[]): Promise<void> {
    for (const [at, width] of widths.entries()) {
      const touchPoints = [100, 100 + width].map((x, id) => ({ x, y, id }));
      await session.send('Input.dispatchTouchEvent', { type: at ? 'touchMove' : 'touchStart', touchPoints });
    }
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  }
  // At y 50 the fingers are on the paragraph with touch-action none, and no step comes of it,
  // though they spread from 50 to 140. The two steps expected below belong to the next gesture,
  // beside the paragraph, from 100 to 140.
  await spread(50, 50, 80, 110, 140);
  await spread(200, 100, 105, 120, 140);
  await expect.poll(() => steps).toEqual(['in', 'in']);
  // Drawing together from 100 to 80 adds a single step out.
  await spread(200, 100, 95, 80);
  await expect.poll(() => steps).toEqual(['in', 'in', 'out']);
  const { result } = await framePages
    .any()
    .session.send('Runtime.evaluate', { expression: 'visualViewport.scale' });
  // A visual viewport that nobody has zoomed has the scale 1.
  expect(result.value).toBe(1);
  off();
});

test('the buttons at the side of a mouse ask for the page before and for the next', async () => {
  await view.load(`${site.origin}/sides`);
  await untilKeysArrive();
  const steps: string[] = [];
  const off = view.on('step-requested', (direction) => steps.push(direction));
  const session = insideOf(started.shell).sessions.session(view);
  for (const button of ['left', 'back', 'forward'] as const)
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await session.send('Input.dispatchMouseEvent', { type, button, x: 50, y: 50, clickCount: 1 });
  // Six events were sent, but the left button asks for nothing, and the other two ask once each,
  // not on both press and release.
  await expect.poll(() => steps).toEqual(['back', 'forward']);
  off();
});

test('a key is known by its letter or digit on keyboards that write others', async () => {
  await view.load(`${site.origin}/layouts`);
  // Has rules for both 6 and the minus, so that the key which carries both shows by which name it
  // is known.
  await view.setKeyRules(['t', '1', '6', '-'].map((key) => ({ key, control: true, take: 'before-page' })));
  // Only our own world sees whether the engine is kept from acting.
  await view.evaluate(
    'window.edits = []; addEventListener("keydown", (event) => edits.push([event.key, !event.defaultPrevented]))',
  );
  const session = insideOf(started.shell).sessions.session(view);
  const presses = await keysDuring(async () => {
    // Russian T, C and W; French 1, and the "-" that stands on the 6.
    for (const [key, windowsVirtualKeyCode] of Object.entries({ е: 84, с: 67, ц: 87, '&': 49, '-': 54 })) {
      // The modifier 2 is Control in the DevTools protocol.
      const stroke = { key, windowsVirtualKeyCode, modifiers: 2 };
      await session.send('Input.dispatchKeyEvent', { ...stroke, type: 'rawKeyDown' });
      await session.send('Input.dispatchKeyEvent', { ...stroke, type: 'keyUp' });
    }
  });
  await view.setKeyRules([]);
  // The Cyrillic letters and the & are reported by the place of their key, as t, c, w and 1. The
  // minus keeps its own name, although its key code is that of the 6.
  expect(presses.map(({ key, taken }) => `${key} ${taken}`)).toEqual([
    't true',
    'c false',
    'w false',
    '1 true',
    '- true',
  ]);
  // The first key was taken before this listener and left no entry. Control with c keeps its
  // default action, while Control with w is prevented even without a rule. The slice cuts off what
  // comes later, such as the marker key.
  expect(await view.evaluate('edits.slice(0, 2)')).toEqual([
    ['с', true],
    ['ц', false],
  ]);
});

test('keys are still caught in a frame that an editor has written anew', async () => {
  await view.load(`${site.origin}/editor`);
  await view.setKeyRules([{ key: 's', control: true, take: 'after-page' }]);
  await view.focus();
  // Opening the frame's document for writing removes the listeners on it and on its window, so the
  // shell's must be there again afterwards for the key to be heard. The editor's own listener
  // claims every key.
  await view.evaluate(
    `const frame = document.body.appendChild(document.createElement('iframe')).contentWindow;
     frame.document.open();
     frame.document.write('<body contenteditable>');
     frame.document.close();
     frame.addEventListener('keydown', (event) => event.preventDefault());
     frame.document.body.focus();`,
    { world: 'page' },
  );
  // A view that seems to lack the keyboard is given it before a press, which would take it out of the frame.
  await expect.poll(() => view.state.focused).toBe(true);
  const presses = await keysDuring(() => view.press({ key: 's', control: true }));
  await view.setKeyRules([]);
  // Not taken: the editor's own use of the key is noticed, too.
  expect(presses).toMatchObject([{ key: 's', taken: false }]);
});

test('keys are heard in a new view that has no site yet', async () => {
  const fresh = await started.shell.views.create({
    window: view.window,
    partition: 'web',
    visible: true,
    bounds: view.state.bounds,
  });
  await fresh.setKeyRules([{ key: 't', control: true, take: 'before-page' }]);
  // Listens before the press; nothing is ever loaded in this view, so it is still blank.
  const heard = new Promise<KeyPress>((resolve) => fresh.on('key', resolve));
  await fresh.press({ key: 't', control: true });
  expect(await heard).toMatchObject({ key: 't', taken: true });
  await expect.poll(() => fresh.state.focused).toBe(true);
  await fresh.close();
  // Hands the keyboard back to the shared view for the tests that follow.
  await view.focus();
});

test.each(['hidden', 'closed'])(
  "the keyboard of a view that is %s goes to its window's page",
  async (way) => {
    const { window, state } = view;
    const tab = await started.shell.views.create({
      window,
      partition: 'web',
      visible: true,
      bounds: state.bounds,
    });
    await tab.focus();
    await expect.poll(() => [tab.state.focused, view.state.focused]).toEqual([true, false]);
    await (way === 'hidden' ? tab.setVisible(false) : tab.close());
    // The shared view is the window's own page, so it should get the keyboard without a call to
    // focus.
    await expect.poll(() => view.state.focused).toBe(true);
    // In the closed case this is the second close of the same tab, which has to pass without an
    // error.
    await tab.close();
  },
);

/** A page that was loaded just now gets no keys before the engine has given it the keyboard. */
async function untilKeysArrive(): Promise<void> {
  // The host's state and the document's own can differ for a while, so the first decides whether
  // to ask for the keyboard and the second when to go on.
  if (!view.state.focused) await view.focus();
  await expect.poll(() => view.evaluate('document.hasFocus()', { world: 'page' })).toBe(true);
}

/** The key presses that the host hears of while something happens; a marker key tells that all have arrived. */
async function keysDuring(work: () => Promise<void>): Promise<KeyPress[]> {
  await untilKeysArrive();
  const presses: KeyPress[] = [];
  const over = Promise.withResolvers<void>();
  // Only keyDown counts, so a full press with its release gives one entry. Escape can't be used in
  // the work itself, as it would end the wait early and be left out of the result.
  const off = view.on('key', (press) => {
    if (press.type === 'keyDown' && press.key === 'Escape') over.resolve();
    else if (press.type === 'keyDown') presses.push(press);
  });
  await work();
  // Pressed after the work, so that its arrival comes behind the presses the work has made.
  await view.press({ key: 'Escape' });
  await over.promise;
  off();
  return presses;
}
