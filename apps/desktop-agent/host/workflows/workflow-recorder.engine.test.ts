/*
 * Plays pointer and key input into small pages of a local site and compares the steps that the
 * recorder makes of it with the expected ones. One site, one stage with its tabs and one recorder
 * serve the whole run: `record` opens a page and starts the recorder on it, `point` and `type`
 * send the input, and `stop` ends the recording and sums up its steps. A test therefore ends its
 * recording by `stop` or `cancel` before the next one starts its own. The first step holds the
 * start page, which is why many expectations skip it.
 */
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test } from 'vitest';
import { WebSocketServer } from 'ws';

import { isFinalRecordedAction } from '#shared/catalog/recorded-control.ts';
import { middleOf } from '#shell/testing/middle-of.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { Modifiers } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { TAB_AREA as bounds, tabsOnOneEngine } from '../tabs/testing/open-test-tabs.ts';
import { createWorkflowRecorder } from './workflow-recorder.ts';

/**
 * Most pages are plain strings; `/lines` is a function, as it has to put a port into its text.
 * Handlers in the markup reach elements by their id as a global name, such as `pw` or `rooms`, so
 * renaming an id can break a script as well as a selector in a test. Where a page calls `fetch`,
 * the request shows up in `site.requests`, by which tests know that it has arrived.
 */
const site = await startTestSite({
  '/form': `<!doctype html><form onsubmit="return false" method="post">
    <label>Name <input id="a1b2c3d4e5f6a7" name="who"></label>
    <input id="pw" type="password"><input id="code" autocomplete="cc-csc"><label>PIN <input id="four"></label><button type="button" id="show" onclick="pw.type = 'text'">Show</button>
    <input type="checkbox" id="news" aria-label="News"><button id="go">Pin message</button></form>
    <div id="note" contenteditable="true" style="height: 40px"></div>
    <ul><li><span data-testid="from">From</span></li><li><span class="to css-1x2y3z">To</span></li></ul>
    <div tabindex="-1"><input><span id="send" onclick="fetch('/messages', { method: 'POST' })">
    <svg width="20" height="20"><path d="M0 0h20v20H0z"/></svg></span></div><b id="more" onclick="fetch('/search', { method: 'POST' })">More</b>
    <a id="next" href="/next" target="_blank">Next</a>
    <p>${'<input class="digit" maxlength="1" size="1">'.repeat(4)}<input name="code" inputmode="numeric"></p>
    <input type="checkbox" role="switch" id="public" aria-label="Public" onchange="fetch('/profile', { method: 'POST' })">`,
  '/editors': `<!doctype html><textarea></textarea>
    <iframe id="text" srcdoc="<body contenteditable style='height: 90vh'>"></iframe>
    <iframe id="notes" srcdoc="<body contenteditable style='height: 90vh'>"></iframe>
    <iframe id="code"></iframe>`,
  '/letter': `<!doctype html><div id="text" contenteditable style="height: 40px"></div>
    <button id="bold" onmousedown="event.preventDefault()" onclick="document.execCommand('selectAll'); document.execCommand('bold')">Bold</button>
    <i id="send" onclick="text.textContent = ''"><svg width="20" height="20"><path d="M0 0h20v20H0z"/></svg></i>
    <i id="smile"><svg width="20" height="20"><path d="M0 0h20v20H0z"/></svg></i><input id="day" onmousedown="calendar.hidden = false">
    <div id="calendar" hidden style="position: fixed; inset: 0; background: white"></div>`,
  '/lines': (_request, response) => {
    // The port is read while a request is answered, not while the pages are set up: `chat` is
    // declared further down, and its number is not known before that server listens.
    const { port } = chat.address() as AddressInfo;
    // The text of `act` lands inside an attribute in double quotes, so it may hold single quotes
    // but no double ones.
    const onEnter = (act: string) => `onkeydown="if (event.key === 'Enter') { ${act} }"`;
    // The three fields differ in what Enter does: `entry` empties itself and sends nothing,
    // `message` sends and empties itself, `command` sends and keeps its text. The title changes
    // once the socket is open, as `send` throws while it is still connecting.
    response.end(`<!doctype html><input id="entry" ${onEnter("value = ''")}>
      <input id="message" ${onEnter("socket.send(value); value = ''")}><input id="command" ${onEnter('socket.send(value)')}>
      <script>const socket = new WebSocket('ws://127.0.0.1:${port}'); socket.onopen = () => (document.title = 'Ready')</script>`);
  },
  '/shop': `<!doctype html><main>${['Green tea', 'Coffee']
    .map(
      (name) => `<div class="product"><h3>${name}</h3><p>€5</p><input type="number">
      <div><button type="button" onclick="out.textContent += '${name},'">Add to basket</button></div></div>`,
    )
    .join('')}</main><p id="out"></p>`,
  '/offers': `<!doctype html><div>Good morning <button>Search</button></div><main>
    <div class="offer"><b>Blue mug</b><form onsubmit="return false"><p>€12, 3 left</p><button>Add to cart</button></form></div>
    <div class="offer"><b>Red mug</b><p>Sold out</p></div></main>`,
  '/lunch': `<!doctype html><main><x-card name="Soup"></x-card><x-card name="Rice" id="rice"></x-card></main><script>
    for (const card of document.querySelectorAll('x-card'))
      card.attachShadow({ mode: 'open' }).innerHTML = '<div><h3>' + card.getAttribute('name') + '</h3><button style="display: block; width: 100%; height: 90px">Pick</button></div>';</script>`,
  '/settings': `<!doctype html><p>Dark <label id="dark"><input type="checkbox" style="opacity: 0; width: 0"><i style="display: inline-block; width: 40px; height: 20px"></i></label> Off</p>
    <p>News <input type="checkbox" id="news"></p><p>3 offers <button id="close"><svg width="20" height="20"></svg></button></p>`,
  '/drawn': `<!doctype html><style>.on { color: red }</style><b id="room" role="combobox" tabindex="0">Room</b><ul id="rooms" hidden><li>Aula<li>Bar<li>Hall</ul>
    <p role="tablist"><i role="tab" tabindex="0" id="day">Day</i><i role="tab" tabindex="-1">Week</i><i role="tab" tabindex="-1">Month</i></p>
    <label><input type="radio" name="size" id="small">S</label><label><input type="radio" name="size">M</label><label><input type="radio" name="size">L</label><script>
    let at = -1;
    room.onkeydown = ({ key }) => {
      if (key === 'Enter') { room.textContent = rooms.children[at].textContent; rooms.hidden = true; }
      else if (rooms.hidden) rooms.hidden = false;
      else { rooms.children[at]?.classList.remove('on'); rooms.children[++at].classList.add('on'); }
    };
    document.querySelector('p').onkeydown = ({ target }) => { target.ariaSelected = 'false'; target.nextSibling.ariaSelected = 'true'; target.nextSibling.focus(); }</script>`,
  '/toolbar': `<!doctype html><p>${['M2 2h9', 'M2 2v9'].map((d) => `<button><svg width="20" height="20"><path d="${d}"/></svg></button>`).join('')}</p>
    <p><button style="width: 20px; height: 20px"></button><button style="width: 20px; height: 20px"></button></p>`,
  '/counts': `<!doctype html><main><x-count></x-count><x-count id="children"></x-count></main><x-count></x-count><script>
    for (const one of document.querySelectorAll('x-count'))
      one.attachShadow({ mode: 'open' }).innerHTML = '<p><span class="less">a</span><span class="more">b</span></p>';</script>`,
  '/chosen': `<!doctype html><div><div>Bob</div></div><div><div role="listbox" style="height: 0; overflow: hidden">
    <div aria-label="Eve">Eve</div><div aria-label="Bob">Bob</div></div><div>Ann</div><div>Eve</div><div id="bob">Bob</div></div>`,
  '/pickers': `<!doctype html>${`<div><p role="log"></p><p>Choose</p><input onclick="previousSibling.previousSibling.textContent = '9 rooms'" oninput="previousSibling.textContent = 'Aula'"></div>`.repeat(2)}`,
  '/long': `<!doctype html><textarea>${'x'.repeat(3000)}</textarea><select multiple><option>a</option><option>b</option></select>`,
  '/post': `<!doctype html><button id="new" onclick="fetch('/drafts', { method: 'POST' })">New post</button>
    <h1 id="title" contenteditable onkeydown="if (event.key === 'Enter') { event.preventDefault(); addLine() }" style="height: 40px"></h1>
    <p id="start" role="button" tabindex="0" onfocus="addLine()">Write here</p><script>
    function addLine() { start.outerHTML = '<p id="line" aria-label="Empty" oninput="ariaLabel = id" contenteditable style="height: 40px"></p>'; line.focus(); }</script>`,
  '/login': `<!doctype html><form method="post" action="/next"><input id="user">
    <input id="pass" type="password" autocomplete="current-password"><button id="enter">Sign in</button></form>`,
  '/suggestions': `<!doctype html><form method="post" onsubmit="return false"><input id="guest"></form>
    <ul id="list" hidden><li id="one" role="option">Anna Berg</li><li id="two" role="option">Berg &amp; Co</li></ul><script>
    guest.oninput = () => { list.hidden = false; guest.setAttribute('aria-activedescendant', 'one'); };
    guest.onkeydown = ({ key }) => { if (key === 'ArrowDown') guest.setAttribute('aria-activedescendant', 'two'); };</script>`,
  '/lists': `<!doctype html><input id="city"><div id="cities"></div><b id="guide" role="combobox" aria-expanded="false">Guide</b>
    <p id="guides"></p><ul id="menu" tabindex="0"><li><div tabindex="-1" id="eve">Eve</div></li><li>Bob</li></ul>
    <p role="radiogroup"><label>Day<input type="radio" name="time" style="width: 0"></label><label id="night">Night<input type="radio" name="time" style="width: 0"></label></p><script>
    city.oninput = () => (cities.innerHTML = '<div id="rome">Rome</div>');
    cities.onmousedown = (event) => { event.preventDefault(); city.value = 'Rome'; cities.innerHTML = ''; };
    guide.onmousedown = () => { guide.ariaExpanded = 'true'; guides.innerHTML = '<i id="ann" role="option">Ann</i>'; };
    guides.onmouseup = () => { guide.ariaExpanded = 'false'; guides.innerHTML = ''; };</script>`,
  '/tags': `<!doctype html><main id="form" style="height: 90vh"><input id="tags" role="combobox" aria-expanded="false" onclick="ariaExpanded = 'true'" onblur="ariaExpanded = 'false'"><button id="next">Next</button></main>`,
  '/sorted': `<!doctype html><style>li { height: 30px }</style><ul id="tasks"><li>Design</li><li>Build</li><li id="ship">Ship</li></ul>
    <script>ship.onpointerdown = () => onpointermove = ({ target }) => { if (target.localName === 'li' && target !== ship) target.before(ship); }</script>`,
  '/basket': `<!doctype html><input id="pears" onchange="fetch('/basket/pears', { method: 'PUT' })"><button id="buy">Buy</button><a href="#more">More</a>`,
  '/voucher': `<!doctype html><form onsubmit="fetch('/voucher/code', { method: 'PUT' }); return false"><input id="code"><button>Use</button></form>`,
  '/rename': `<!doctype html><input id="name" value="My list" onkeydown="if (event.key === 'Enter') blur()" onblur="fetch('/rename', { method: 'POST' }); remove()">`,
  '/counter': `<!doctype html><button id="more" onclick="count.textContent++">+</button><b id="count">1</b>
    <button id="continue" onclick="history.pushState(null, '', '/counter/done'); setTimeout(fetch, 50, '/orders', { method: 'POST' })">Continue</button>`,
  '/prices': `<!doctype html><div style="width: 300px; height: 8px"><i id="knob" style="position: relative; display: block; width: 20px; height: 20px; top: -6px"></i></div>
    <script>knob.onpointerdown = () => onpointermove = ({ clientX }) => knob.style.left = clientX - 18 + 'px'</script>`,
  '/guests': `<!doctype html><input id="to" onkeydown="if (event.key === ',') { event.preventDefault(); value = ''; }"
    oninput="if (value.endsWith(' ')) value = ''"><div id="warmth" style="width: 300px; height: 20px"></div>`,
  '/amount': `<!doctype html><input id="price" onkeypress="event.preventDefault(); value = parseInt('0' + value) + event.key + ' €'">`,
  '/switches': `<!doctype html><label id="dark">Dark <input type="checkbox" style="position: absolute; opacity: 0; width: 0"></label>
    <p><input type="checkbox" id="box" style="width: 0"><i id="drawn" onclick="box.click()">Loud</i></p>
    <button id="menu" aria-expanded="false" onclick="ariaExpanded = ariaExpanded === 'false'">Menu</button>
    <button id="stays" aria-expanded="true">Stays</button>`,
  '/leave': `<!doctype html><form method="post" onsubmit="return false"><input id="why"><input id="day" required><button id="ask">Ask</button></form>`,
  '/guestlist': `<!doctype html><input id="guests"><table><tr><td id="seats" tabindex="0">4</td></tr></table>
    <b id="card" tabindex="0" onkeydown="fetch('/cards/1', { method: 'DELETE' })">Card</b>`,
  '/halls': `<!doctype html><label>Hall <select id="hall"><option value="0">Choose<optgroup label="North"><option value="1">Aula<option value="2">Bar
    <optgroup label="South"><option value="3">Aula</select></label>`,
  '/rooms': '<!doctype html><input id="room" role="combobox" autocomplete="new-password">',
  '/rows':
    '<!doctype html><input id="all" type="checkbox" aria-label="Select row" onclick="ariaLabel = \'Row selected\'">',
  '/drawn-anew': `<!doctype html><ul><li><input type="checkbox" id="milk" onclick="parentNode.innerHTML = '<s>Milk</s>'"></ul>`,
  '/gallery': `<!doctype html><p>Room 1</p><script>onkeydown = (event) => { if (event.key === 'ArrowRight') event.preventDefault(); }</script>`,
  '/photos':
    '<!doctype html><ul><li id="anna">Anna.jpg</li><li id="dog">Dog.jpg</li><li id="fish">Fish.jpg</li></ul><input id="all" type="checkbox">',
  '/bare': '<!doctype html><p><input></p><input><i><input type="file"></i>',
  '/wizard': `<!doctype html><script>const save = () => fetch('/draft', { method: 'PUT' })</script>
    <input id="city" value="Rome" oninput="save()"><input id="budget" type="range" value="0"><button id="on" onclick="setTimeout(save, 500)">Next</button>
    <button id="send" onclick="fetch('/requests', { method: 'PUT' })">Send</button>`,
  '/log': '<!doctype html><textarea id="log">Ran 5 km</textarea><button id="other">Other</button>',
  '/day':
    '<!doctype html><label>Day <input onfocus="nextSibling.hidden = false"><b role="dialog" hidden>May 1 2 3</b></label>',
  '/filters': `<!doctype html><input id="words"><button id="tags" aria-expanded="false" onclick="ariaExpanded = true; keep('/me')">Tags</button>
    <button id="more" onclick="keep('/clicks')">More</button><button id="save" onclick="keep('/saved')">Save</button><script>
    const keep = (path) => fetch(path, { method: 'POST' }); words.onclick = () => keep('/clicks')</script>`,
  '/todo': `<!doctype html><input id="slow" onkeyup="if (event.key === 'Enter') value = ''"><input id="left" onchange="value = ''">`,
  '/news': `<!doctype html><button id="culture">Culture</button><button id="follow" onclick="tell({ follow: 'culture' })">Follow</button><script>
    const tell = (what) => fetch('/api/events', { method: 'POST', body: JSON.stringify(what) });
    onclick = ({ target, x, y }) => tell({ name: 'click', on: target.id, x, y, time: Date.now() })</script>`,
  '/next': '<!doctype html><a id="on" href="/last">On</a>',
});
/**
 * Port 0 lets the system pick a free one, so that runs side by side do not collide.
 */
const chat = new WebSocketServer({ port: 0, host: '127.0.0.1' });
const stage = await tabsOnOneEngine()();
/**
 * The recorder gets the tabs and partitions of the stage itself, so what a test does through
 * `stage` happens in the tabs that the recorder watches.
 */
const recorder = createWorkflowRecorder(stage.tabs, stage.shell.partitions);
await stage.openWindow();
afterAll(() => chat.close());
// Stage and site are given up together and waited for, so the run does not end while one of them
// is still closing.
afterAll(() => Promise.all([stage[Symbol.asyncDispose](), site[Symbol.asyncDispose]()]));

/**
 * Goes into the query of each address that `record` opens. Without it, waiting for the second
 * `/bare` or `/post` could be answered by the tab of an earlier recording, which shows the same
 * path.
 */
let opened = 0;
/**
 * Opens the page, waits until it has loaded and then starts the recorder, so input sent after this
 * returns falls into the recording. For a private tab the start rejects, and that rejection
 * reaches the caller after the tab was opened.
 */
async function record(incognito = false, path = '/form') {
  const url = `${site.origin}${path}?${++opened}`;
  await stage.host.open({ url, bounds, incognito });
  const tab = await stage.loaded(url);
  await recorder.start(tab);
  return tab;
}

/**
 * Sends a whole click, or with `down` and `up` the two halves of a drag, between which a test can
 * go to another element.
 */
async function point(
  { view }: Tab,
  selector: string,
  type: 'click' | 'down' | 'up' = 'click',
  held: Partial<Modifiers> = {},
) {
  // The place is measured at each call, since an earlier step may have moved or redrawn the
  // element.
  const centre = await middleOf(view, selector);
  // The move comes first, as pages react to it on their own: the list in `/sorted` reorders itself
  // at this event, before the button is let go.
  await view.pointer({ type: 'move', ...centre });
  // Held keys go with the press and not with the move before it.
  await view.pointer({ type, ...centre, ...held });
}

/**
 * Each argument is one key. Text has to be spread into its characters, so `...'a b'` gives three
 * keys, while a named key such as `Enter` is passed whole. The presses are awaited one by one to
 * keep their order.
 */
async function type({ view }: Tab, ...keys: string[]) {
  for (const key of keys) await view.press({ key });
}

/**
 * Ends the recording and adds `brief`, one line per step, to what the recorder returned.
 */
async function stop() {
  const recording = await recorder.stop();
  // The last part is the first of value, key and checked that is set, so `false` is still printed.
  // What is undefined joins as nothing, and trimming takes the blank at the end: a secret field
  // reads `fill #pw`, a new page reads `goto`, and a press of the space bar reads `press #go`
  // without its key.
  const brief = recording.steps.map((step) =>
    [step.action, step.selector, step.value ?? step.key ?? step.checked].join(' ').trim(),
  );
  // Drops the step of the start page, so `brief[0]` is `steps[1]`.
  return { ...recording, brief: brief.slice(1) };
}

test('each thing that the person does is one step, and what the browser adds is none', async () => {
  const tab = await record();
  await point(tab, '[name=who]');
  // Enter sends the form, for which the browser itself clicks the button `#go`. That click must
  // not turn up beside the press.
  await type(tab, ...'a b', 'Enter');
  await point(tab, '#news');
  await point(tab, '#go');
  // The button still has the focus from the click before, so the blank presses it and the browser
  // adds a click here, too. One step is expected, the press.
  await type(tab, ' ');
  await point(tab, '[data-testid]', 'down');
  await point(tab, '.to', 'up');
  const { brief, steps } = await stop();
  // The selectors also show what is passed over: the field has an id, yet is told by its name, and
  // `span.to` below leaves out the second class of that element.
  expect(brief).toEqual([
    'click input[name="who"]',
    'fill input[name="who"] a b',
    'press input[name="who"] Enter',
    'check #news true',
    'click #go',
    'press #go',
    'drag span[data-testid="from"]',
  ]);
  // Index 3 is the press of Enter, after the start page, the click and the fill. It carries what
  // is known of the form, by which one can tell that it sends something.
  expect(steps[3]).toMatchObject({
    role: 'textbox',
    label: 'Name',
    control: { submit: true, formMethod: 'post' },
  });
  expect(steps.at(-1)).toMatchObject({ scope: { label: 'From' }, destination: { selector: 'span.to' } });
});

test('what Enter takes from a list of suggestions is a click on it, and sends no form', async () => {
  const tab = await record(false, '/suggestions');
  await point(tab, '#guest');
  // Typing marks the first suggestion by `aria-activedescendant`, and the arrow moves that mark to
  // `two`. The focus stays in the field all the while, so the entry can be found through this
  // attribute alone.
  await type(tab, ...'be', 'ArrowDown', 'Enter');
  const { brief, steps } = await stop();
  expect(brief).toEqual(['click #guest', 'fill #guest be', 'click #two']);
  expect(steps.at(-1)).toMatchObject({ role: 'option', label: 'Berg & Co' });
  // The form is a `post` form with a single field, where Enter would normally send it. The press
  // must not be taken for that while a suggestion is marked.
  expect(steps.filter(isFinalRecordedAction)).toEqual([]);
});

test('what is chosen from a list is one click on it, also where the list is gone before the click', async () => {
  const tab = await record(false, '/lists');
  await point(tab, '#city');
  await type(tab, 'r');
  // `#rome` is removed when the button goes down and `#ann` when it goes up, so no click event
  // reaches either. `#eve` is a focusable part of an entry, and `#night` is a label that hands its
  // click on to a radio button of no width.
  for (const selector of ['#rome', '#guide', '#ann', '#eve', '#night']) await point(tab, selector);
  const { brief } = await stop();
  // The page writes `Rome` into the field by itself when the entry is taken; no second fill may
  // come of that.
  expect(brief).toEqual([
    ...['click #city', 'fill #city r', 'click #rome'],
    ...['click #guide', 'click #ann', 'click #eve', 'click #night'],
  ]);
});

test('a click on the form that only closes its open list is no step', async () => {
  const tab = await record(false, '/tags');
  // `#form` is clicked twice. The first time the field loses the focus and its list closes, which
  // is all that the click did. The second time no list is open, so the same click counts.
  for (const selector of ['#tags', '#form', '#next', '#form']) await point(tab, selector);
  expect((await stop()).brief).toEqual(['click #tags', 'click #next', 'click #form']);
});

test('a list with a search is no password, though it asks for one to keep suggestions away', async () => {
  const tab = await record(false, '/rooms');
  // The field asks for `new-password` but has the role of a combobox, and the role wins: its click
  // and its value `27` are both kept, which a secret field would not get.
  await point(tab, '#room');
  await type(tab, ...'27');
  expect((await stop()).brief).toEqual(['click #room', 'fill #room 27']);
});

test('a box that has another name once it is ticked is recorded by the one it had', async () => {
  const tab = await record(false, '/rows');
  await point(tab, '#all');
  // The page changes the name to `Row selected` during the click, so the name has to be read
  // before the handler of the page runs; at replay the box is found unticked, under the old name.
  // The list must also match in length, so this is the one step.
  expect((await stop()).steps.slice(1)).toMatchObject([{ label: 'Select row', checked: true }]);
});

test('a box is ticked also where its list draws the entry anew at the click', async () => {
  const tab = await record(false, '/drawn-anew');
  // The handler replaces the content of the entry while the click is still under way, which takes
  // the box out of the document. Its selector and its new state have to be known regardless.
  await point(tab, '#milk');
  expect((await stop()).brief).toEqual(['check #milk true']);
});

test('keys that only scroll the page are no steps, and those that it takes for itself are kept', async () => {
  const tab = await record(false, '/gallery');
  // The page cancels `ArrowRight` alone. The blank and `ArrowDown` are left to the browser, which
  // scrolls, and give no step. `Escape` scrolls nothing and is kept, though the page does not
  // cancel it.
  await type(tab, ' ', 'ArrowDown', 'ArrowRight', 'Escape');
  const { brief, steps } = await stop();
  expect(brief).toEqual(['press body ArrowRight', 'press body Escape']);
  // With no element in focus the key belongs to the body, whose text would make a useless label.
  expect(steps.at(-1)?.label).toBeUndefined();
});

test('an entry that moves in its list while it is dragged is dropped on what stood there', async () => {
  const tab = await record(false, '/sorted');
  await point(tab, '#ship', 'down');
  // `li` is the first entry, Design. Moving there makes the page put Ship in front of it, so by
  // the time the button is let go, Ship itself lies under the pointer. The target has to be what
  // stood at that place before.
  await point(tab, 'li', 'up');
  const { steps } = await stop();
  expect(await tab.view.evaluate('tasks.innerText')).toBe('Ship\nDesign\nBuild');
  expect(steps.at(-1)).toMatchObject({ action: 'drag', label: 'Ship', destination: { label: 'Design' } });
});

test('a click or a switch that made the page send something to its site is recorded as a step that sends', async () => {
  const tab = await record();
  for (const [place, selector] of ['#more', '#send', '#public'].entries()) {
    await point(tab, selector);
    // Waiting here keeps the requests apart, so that each can be put down to its own click. The
    // count takes in the POST requests of the whole site, so a test that sends one must not be
    // placed before this one without changing the numbers.
    await expect.poll(() => site.requests.filter(({ method }) => method === 'POST').length).toBe(place + 1);
  }
  const { brief, steps } = await stop();
  expect(brief).toEqual(['click #more', 'click #send', 'check #public true']);
  // All three made a POST, yet the click on More, whose request goes to `/search`, is not final. A
  // request by itself does not settle the matter.
  expect(steps.slice(1).map(isFinalRecordedAction)).toEqual([false, true, true]);
});

test('a post that is kept as a draft from the first click is no message, however one goes on to its text', async () => {
  const tab = await record(false, '/post');
  const drafts = () => site.requests.filter(({ url }) => url === '/drafts').length;
  await point(tab, '#new');
  // The draft has to exist before the text is begun, since that is the case in question: what
  // follows belongs to something that was already stored.
  await expect.poll(drafts).toBe(1);
  await point(tab, '#title');
  // Enter in the title is cancelled by the page, which puts an editable line in place of `#start`
  // and focuses it. The `b` thus lands in `#line`, an element that did not exist when the key went
  // down.
  await type(tab, ...'a', 'Enter', ...'b');
  const byKey = await stop();
  expect(byKey.brief).toEqual([
    'click #new',
    'click #title',
    'fill #title a',
    'press #title Enter',
    'fill #line b',
  ]);
  expect(byKey.steps.filter(isFinalRecordedAction)).toEqual([]);
  // The line renames itself from `Empty` to `line` at its first input. The fill keeps the earlier
  // name, which is the one that a replay will find.
  expect(byKey.steps.slice(-2)).toMatchObject([{ nextLine: true }, { label: 'Empty' }]);

  const other = await record(false, '/post');
  await point(other, '#title');
  await type(other, 'a');
  // The paragraph gets the focus as the button goes down and is replaced at that moment, before
  // any click event. The step still names `#start`.
  await point(other, '#start');
  await type(other, 'b');
  expect((await stop()).brief).toEqual(['click #title', 'fill #title a', 'click #start', 'fill #line b']);
});

test('a page that keeps what is unfolded and reports each click has not sent anything by that', async () => {
  const tab = await record(false, '/filters');
  // Counts three addresses together, as `/clicks` is called by two controls, the field and the
  // button More.
  const posts = () => site.requests.filter(({ url }) => /^\/(me|clicks|saved)$/.test(url ?? '')).length;
  await point(tab, '#words');
  await type(tab, ...'a');
  for (const [place, selector] of ['#tags', '#more', '#save'].entries()) {
    await point(tab, selector);
    // The click on the field has already made one request, hence the 2: after `#tags` there are
    // two, after `#more` three and after `#save` four.
    await expect.poll(posts).toBe(place + 2);
  }
  const { steps } = await stop();
  // `#tags` stored that it was unfolded, and `#more` called the address that a click into the
  // field had called before. `#save` is left as the one that sent something.
  expect(steps.filter(isFinalRecordedAction).map(({ selector }) => selector)).toEqual(['#save']);
});

test('a click that the page only reports has sent nothing, whatever the address of the reports', async () => {
  const tab = await record(false, '/news');
  const posts = () => site.requests.filter(({ url }) => url === '/api/events').length;
  await point(tab, '#culture');
  await expect.poll(posts).toBe(1);
  await point(tab, '#follow');
  // This click makes two requests to the same address: what the button itself tells, and the
  // report that the window sends for any click. With the report of `#culture` that makes three.
  // Their bodies set them apart, as the address cannot.
  await expect.poll(posts).toBe(3);
  const { steps } = await stop();
  expect(steps.filter(isFinalRecordedAction).map(({ selector }) => selector)).toEqual(['#follow']);
});

test('a recording begins behind the sign-in that was shown, too', async () => {
  const tab = await record(false, '/login');
  await point(tab, '#user');
  await type(tab, ...'ada');
  await point(tab, '#pass');
  await type(tab, ...'hunter');
  await point(tab, '#enter');
  // The form leads to `/next` without the query that `record` adds, so this is the page behind the
  // sign-in and not the one that was opened.
  await stage.loaded(`${site.origin}/next`);
  // The function belongs to the recorder and has to be there in the new document before the next
  // click, which might otherwise go unheard.
  await expect.poll(() => tab.view.evaluate('typeof __orvanWorkflowRecorderFlush')).toBe('function');
  await point(tab, '#on');
  await stage.loaded(`${site.origin}/last`);
  const { startUrl, steps } = await stop();
  // The start moves to the page after the sign-in. What was typed and clicked before leaves no
  // step at all, neither the user name nor the password.
  expect(startUrl).toBe(`${site.origin}/next`);
  expect(steps.map(({ action, url, selector }) => url ?? `${action} ${selector}`)).toEqual([
    startUrl,
    'click #on',
    `${site.origin}/last`,
  ]);
});

test('a nameless icon that empties the text field counts as sending, though no request tells of it', async () => {
  const tab = await record(false, '/letter');
  await point(tab, '#text');
  await type(tab, ...'Hi');
  await point(tab, '#smile');
  // Both icons are bare pictures without a name, and neither makes a request. What tells them
  // apart is that this one leaves the text field empty.
  await point(tab, '#send');
  const { brief, steps } = await stop();
  expect(brief).toEqual(['click #text', 'fill #text Hi', 'click #smile', 'click #send']);
  expect(steps.slice(1).map(isFinalRecordedAction)).toEqual([false, false, false, true]);
});

test('Enter that empties its field counts as sending where the page then speaks to a server', async () => {
  const tab = await record(false, '/lines');
  // Until the socket is open, the page cannot send, and the press in `#message` would prove
  // nothing.
  await expect.poll(() => tab.view.call(() => document.title, [])).toBe('Ready');
  for (const selector of ['#entry', '#message', '#command']) {
    await point(tab, selector);
    await type(tab, 'a', 'Enter');
  }
  const { steps } = await stop();
  const pressed = steps.filter(({ action }) => action === 'press');
  // It takes both signs together. `#entry` was emptied but nothing went out, `#command` sent its
  // text but kept it, and neither counts.
  expect(pressed.map((step) => [step.selector, isFinalRecordedAction(step)])).toEqual([
    ['#entry', false],
    ['#message', true],
    ['#command', false],
  ]);
});

test('a field that saves itself when it is left by Tab is filled in, and no message', async () => {
  const tab = await record(false, '/basket');
  await point(tab, '#pears');
  await type(tab, '4', 'Tab');
  // The field saves itself in its change event, which the browser fires when Tab takes the focus
  // away. The save has to have arrived before the second Tab, so that it is seen as an effect of
  // the first.
  await expect.poll(() => site.requests.some(({ url }) => url === '/basket/pears')).toBe(true);
  await type(tab, 'Tab');
  const { brief, steps } = await stop();
  // The second Tab belongs to `#buy`, where the first one led. Neither the fill nor a press is a
  // message, although a request followed.
  expect(brief).toEqual(['click #pears', 'fill #pears 4', 'press #pears Tab', 'press #buy Tab']);
  expect(steps.filter(isFinalRecordedAction)).toEqual([]);
});

test('a field without any name is told from others by where it stands', async () => {
  const tab = await record(false, '/bare');
  await point(tab, 'body > input');
  await type(tab, 'a');
  // The other two fields of the page stand in a `p` and an `i`, so being a direct child of the
  // body is enough to tell this one.
  expect((await stop()).brief).toEqual(['click body > input', 'fill body > input a']);
});

test('a file that was chosen is told as something that is not kept', async () => {
  const tab = await record(false, '/bare');
  const { permissions } = stage.shell.partitions.get(tab.view.partition);
  // The answer must be in place before the click that asks for a file. The path is that of the
  // test itself, a file that surely exists.
  permissions.answerFileChooser(() => [import.meta.filename]);
  await point(tab, '[type=file]');
  const isChosen = () => tab.view.evaluate('document.querySelector("[type=file]").files.length');
  await expect.poll(isChosen).toBe(1);
  // One step is left of it: the click that opened the chooser is not told apart, and `sensitive`
  // marks that the file has to be asked for again.
  expect((await stop()).steps.slice(1)).toMatchObject([{ action: 'fill', sensitive: true }]);
});

// The last value of a row is the expected `leaves`. In `/basket` the save hangs on the change
// event, which fires at Enter and also when the field is left. In `/voucher` it hangs on the form,
// which leaving the field does not send.
test.each([
  ['is saved when it is left, too', '/basket', '#pears', true],
  ['waits for its button', '/voucher', '#code', undefined],
])(
  'of a field that sends its text by Enter it is known whether that %s',
  async (_what, page, field, leaves) => {
    const tab = await record(false, page);
    // Earlier tests have filled the list of requests, so growth from this point is what counts.
    const sent = site.requests.length;
    await point(tab, field);
    await type(tab, '4', 'Enter');
    await expect.poll(() => site.requests.length).toBeGreaterThan(sent);
    const { steps } = await stop();
    expect(steps.filter(isFinalRecordedAction)).toMatchObject([{ action: 'press', selector: field }]);
    expect(steps.at(-1)?.leaves).toBe(leaves);
  },
);

test('of a field that takes one entry after the other it is known whether it does so when it is left, too', async () => {
  const tab = await record(false, '/todo');
  for (const selector of ['#slow', '#left']) {
    await point(tab, selector);
    // Two entries are made in each field, so that the second press is judged like the first, after
    // the field has emptied itself once.
    await type(tab, 'a', 'Enter', 'b', 'Enter');
  }
  const presses = (await stop()).steps.filter(({ action }) => action === 'press');
  // Gives the selector where `leaves` is set and undefined elsewhere. `#slow` empties itself when
  // the Enter key comes up, `#left` in its change event, which leaving the field would fire as
  // well.
  expect(presses.map(({ selector, leaves }) => leaves && selector)).toEqual([
    undefined,
    undefined,
    '#left',
    '#left',
  ]);
});

test('Enter that only leaves its field is recorded as that', async () => {
  const tab = await record(false, '/rename');
  await point(tab, '#name');
  // At Enter the page takes the focus from the field, and the field then saves and removes itself.
  // The step has to be made for an element that is gone by then.
  await type(tab, 's', 'Enter');
  await expect.poll(() => site.requests.some(({ url }) => url === '/rename')).toBe(true);
  const { steps } = await stop();
  expect(steps.slice(1)).toMatchObject([
    { action: 'click' },
    { action: 'fill' },
    { action: 'press', leaves: true },
  ]);
});

test('keys that were held belong to a click, as they choose several entries', async () => {
  const tab = await record(false, '/photos');
  await point(tab, '#anna');
  await point(tab, '#dog', 'click', { shift: true });
  await point(tab, '#fish', 'click', { control: true });
  await point(tab, '#all', 'click', { shift: true });
  // With a key the modifier becomes part of its name, `Shift+Tab`, while with the pointer it is
  // listed in `held`.
  await tab.view.press({ key: 'Tab', shift: true });
  const { steps } = await stop();
  // Control is kept as `ControlOrMeta`, a name that fits the keyboards of all platforms. Where
  // nothing was held, `held` is undefined rather than an empty list, or the first row would show
  // `[]`.
  expect(steps.slice(1).map(({ selector, held, key }) => [selector, held ?? key])).toEqual([
    ['#anna', undefined],
    ['#dog', ['Shift']],
    ['#fish', ['ControlOrMeta']],
    ['#all', ['Shift']],
    ['#all', 'Shift+Tab'],
  ]);
});

test('quick presses are counted, and a page that shows its next address before it sends is known to send', async () => {
  const tab = await record(false, '/counter');
  for (const selector of ['#more', '#more', '#more']) await point(tab, selector);
  // The page changes its address at once and sends 50 milliseconds later. The request must still
  // be put down to this click, although the address is a different one by then.
  await point(tab, '#continue');
  await expect.poll(() => site.requests.some(({ url }) => url === '/orders')).toBe(true);
  const { steps } = await stop();
  const presses = steps.filter(({ selector }) => selector === '#more');
  // Two quick presses may be joined into one step with `twice`. The sum leaves open how they were
  // grouped: one double and one single give 2 + 1 = 3, as do three single ones.
  expect(presses.reduce((sum, { twice }) => sum + (twice ? 2 : 1), 0)).toBe(3);
  expect(steps.filter(isFinalRecordedAction).map(({ selector }) => selector)).toEqual(['#continue']);
});

test('the handle of a slider that a page draws itself is dropped at a place of its track', async () => {
  const tab = await record(false, '/prices');
  // Measured once, before the drag: the handle follows the pointer, so measuring it again would
  // give another place.
  const { x, y } = await middleOf(tab.view, '#knob');
  await tab.view.pointer({ type: 'move', x, y });
  await tab.view.pointer({ type: 'down', x, y });
  await tab.view.pointer({ type: 'move', x: x + 150, y });
  await tab.view.pointer({ type: 'up', x: x + 150, y });
  const { destination } = (await stop()).steps.at(-1) ?? {};
  // The handle lies under the pointer when the button is let go, but dropping it on itself would
  // say nothing at a replay.
  expect(destination?.selector).not.toBe('#knob');
  // The place is a share of the width of the track. The track begins 8 pixels from the edge, the
  // usual margin of a body, and the middle of the handle is at 18. Moved by 150 it is at 168,
  // which is 160 of 300 pixels along.
  expect(destination?.position?.x).toBeCloseTo(160 / 300, 2);
});

test('an entry that a field takes at a comma or a blank is kept, with that', async () => {
  const tab = await record(false, '/guests');
  await point(tab, '#to');
  // At the comma the page cancels the key and empties the field. The blank does get in, and the
  // field is emptied in its input event. In both cases the text has to be saved from before.
  await type(tab, ...'ann,bo cy');
  // The fifth line is the press of the blank, whose key `stop` trims away. `cy` was not taken by
  // the page and is filled in as it stood at the end.
  expect((await stop()).brief).toEqual([
    ...['click #to', 'fill #to ann', 'press #to ,', 'fill #to bo', 'press #to', 'fill #to cy'],
  ]);
});

test('a number is kept that its field writes itself, without the browser telling of any input', async () => {
  const tab = await record(false, '/amount');
  await point(tab, '#price');
  // The page cancels each keypress and writes the value itself, which fires no input event. The
  // first key makes `01 €` of the empty field; the second reads a 1 out of that and makes `15 €`.
  await type(tab, '1', '5', 'Tab');
  expect((await stop()).brief).toEqual(['click #price', 'fill #price 15 €', 'press #price Tab']);
});

test('on a bar that a page draws itself, the place counts that was clicked', async () => {
  const tab = await record(false, '/guests');
  const { x, y } = await middleOf(tab.view, '#warmth');
  await tab.view.pointer({ type: 'move', x: x + 75, y });
  await tab.view.pointer({ type: 'click', x: x + 75, y });
  const { position } = (await stop()).steps.at(-1) ?? {};
  // The bar is 300 pixels wide and the click falls 75 to the right of its middle, so at 225 of
  // 300.
  expect(position?.x).toBeCloseTo(0.75, 2);
});

test('of a click or key that switched something, it is kept how that then stood', async () => {
  const tab = await record(false, '/switches');
  // `#dark` ticks a hidden box through its label, and `#drawn` does so by a script. `#stays` says
  // that it is unfolded but does not change, and `#menu` unfolds.
  for (const selector of ['#dark', '#drawn', '#stays', '#menu']) await point(tab, selector);
  await type(tab, ' ');
  // `checked` also stands for `aria-expanded`, and is set just where the state changed, so
  // `#stays` has none. The last entry is the blank, which presses the focused menu button once
  // more and folds it.
  expect((await stop()).steps.slice(1).map(({ checked }) => checked)).toEqual([
    true,
    true,
    undefined,
    true,
    false,
  ]);
});

test('a draft that saves itself after a click is no message', async () => {
  const tab = await record(false, '/wizard');
  const sent = (path: string) => site.requests.filter(({ url }) => url === path).length;
  await point(tab, '#city');
  await type(tab, 'a');
  await expect.poll(() => sent('/draft')).toBe(1);
  await point(tab, '#on');
  // The button saves the draft half a second after its click, to the address that typing had
  // called before. Waiting for it keeps this late request from being taken for one of `#send`.
  await expect.poll(() => sent('/draft')).toBe(2);
  await point(tab, '#send');
  await expect.poll(() => sent('/requests')).toBe(1);
  const { brief, steps } = await stop();
  // The field held `Rome` before, and the fill gives its whole content, not just the letter that
  // was typed.
  expect(brief).toEqual(['click #city', 'fill #city Romea', 'click #on', 'click #send']);
  expect(steps.slice(1).map(isFinalRecordedAction)).toEqual([false, false, false, true]);
});

test('in a field the pointer drags nothing: a slider has a value, and text is marked', async () => {
  const tab = await record(false, '/wizard');
  for (const selector of ['#budget', '#city']) {
    const { x, y } = await middleOf(tab.view, selector);
    // Pressed 20 pixels left of the middle and let go 30 to the right, which between two other
    // elements would be a drag.
    await tab.view.pointer({ type: 'move', x: x - 20, y });
    await tab.view.pointer({ type: 'down', x: x - 20, y });
    await tab.view.pointer({ type: 'move', x: x + 30, y });
    await tab.view.pointer({ type: 'up', x: x + 30, y });
  }
  await type(tab, ...'Oslo');
  const { steps } = await stop();
  // The slider gives a fill with no click beside it. In the text field the movement counts as a
  // plain click, and the typing after it as a fill.
  expect(steps.slice(1).map(({ action, selector }) => `${action} ${selector}`)).toEqual([
    'fill #budget',
    'click #city',
    'fill #city',
  ]);
});

test('of controls that look the same, one is recorded with the words of its card', async () => {
  const tab = await record(false, '/shop');
  await point(tab, '.product:nth-of-type(2) input');
  await type(tab, '2');
  await point(tab, '.product:nth-of-type(2) button');
  const { steps } = await stop();
  // Both products have a nameless number field and a button of the same name, so the heading of
  // the card has to tell them apart. The price is the same in both and is left out of the words. A
  // card has one field and one button, hence place 0 among 1.
  const beside = { words: 'Coffee', place: 0, among: 1 };
  expect(steps.slice(1)).toMatchObject(['click', 'fill', 'click'].map((action) => ({ action, beside })));
});

test('a form that the browser refused to send counts only once it was sent', async () => {
  const tab = await record(false, '/leave');
  // `#day` is required and still empty, so the browser holds the form back and this click leaves
  // no step.
  await point(tab, '#ask');
  await point(tab, '#why');
  // Enter would send the form, too, and is held back for the same reason: the text is kept and the
  // press is not.
  await type(tab, 'a', 'Enter');
  await point(tab, '#day');
  await type(tab, 'b');
  await point(tab, '#ask');
  const { brief } = await stop();
  // The one click on `#ask` is the second, after `#day` was filled. It counts although the page
  // cancels the submit event, as the browser did let the form through.
  expect(brief).toEqual(['click #why', 'fill #why a', 'click #day', 'fill #day b', 'click #ask']);
});

test('a key that takes back a choice, or empties or deletes what is marked, is a step', async () => {
  const tab = await record(false, '/guestlist');
  await point(tab, '#guests');
  // The first Backspace takes away the `a`, so the second meets an empty field. One press is
  // expected for the two.
  await type(tab, 'a', 'Backspace', 'Backspace');
  await point(tab, '#seats');
  // The cell can have the focus but is no text field, so a digit typed there is kept as a press
  // and not as a fill.
  await type(tab, 'Delete', '6');
  await point(tab, '#card');
  await type(tab, 'Delete');
  await expect.poll(() => site.requests.some(({ url }) => url === '/cards/1')).toBe(true);
  const { brief, steps } = await stop();
  expect(brief.filter((step) => step.startsWith('press'))).toEqual([
    'press #guests Backspace',
    'press #seats Delete',
    'press #seats 6',
    'press #card Delete',
  ]);
  // Says that the last step, the Delete that removed the card, is a final one. It leaves open how
  // the steps before it are judged.
  expect(steps.map(isFinalRecordedAction).lastIndexOf(true)).toBe(steps.length - 1);
});

test('a card that is an element of its own is told from the others, too', async () => {
  const tab = await record(false, '/lunch');
  // The button fills the width of the card and is 90 pixels high, so the middle of the card falls
  // on it. Both the button and the heading stand in a shadow root, where a search through the
  // document does not reach.
  await point(tab, '#rice');
  expect((await stop()).steps[1]?.beside).toMatchObject({ words: 'Rice', among: 1 });
});

test('a button that is the only one of its name is recorded with the words of its card, if it stands in one', async () => {
  const tab = await record(false, '/offers');
  for (const selector of ['.offer button', 'div > button']) await point(tab, selector);
  const { steps } = await stop();
  // The name of the button would do to find it today, but the words tell for which offer it was
  // clicked. `Good morning` is mere text beside the search button, in a place that is no card, and
  // is not taken.
  expect(steps.slice(1).map(({ beside }) => beside?.words)).toEqual(['Blue mug €12, 3 left', undefined]);
});

test('a switch without a name is recorded with the words around it, also where it is the only one', async () => {
  const tab = await record(false, '/settings');
  for (const selector of ['#dark i', '#news', '#close']) await point(tab, selector);
  const { steps } = await stop();
  // For a switch the text in front of it stands in for the name, so it is `Dark` and not `Off`,
  // which follows it. The closing button has no name either, but it is no switch, and `3 offers`
  // would be a number that changes.
  expect(steps.slice(1).map(({ beside }) => beside?.words)).toEqual(['Dark', 'News', undefined]);
});

test('a button that says nothing is recorded by its picture, else with how many stand beside it', async () => {
  const tab = await record(false, '/toolbar');
  for (const selector of ['p:first-of-type button:last-child', 'p:last-of-type button:last-child'])
    await point(tab, selector);
  // The two pictures differ in their path, which is enough. The empty buttons have nothing of
  // their own, so the selector counts from both ends: with a third button in the row it would
  // match none, rather than the wrong one.
  expect((await stop()).brief).toEqual([
    'click button:has(path[d="M2 2v9"])',
    'click p:nth-of-type(2) > button:nth-of-type(2):nth-last-of-type(1)',
  ]);
});

test('a click in a component that stands several times on the page is recorded with the one that it was in', async () => {
  const tab = await record(false, '/counts');
  // Worked out inside the page, as a selector given to `point` would have to reach into the shadow
  // roots. The third component stands outside `main`.
  const places = (await tab.view.evaluate(
    `[...document.querySelectorAll('x-count')].map(({ shadowRoot }) => {
      const { x, y, width, height } = shadowRoot.querySelector('.more').getBoundingClientRect();
      return { x: x + width / 2, y: y + height / 2 };
    })`,
  )) as { x: number; y: number }[];
  for (const place of places) {
    await tab.view.pointer({ type: 'move', ...place });
    await tab.view.pointer({ type: 'click', ...place });
  }
  // The part before the blank names the component, the part after it the element inside. The first
  // is told by its place from both ends, the second by its id, and the third by being the one that
  // is a direct child of the body.
  expect((await stop()).brief).toEqual([
    'click main > x-count:nth-of-type(1):nth-last-of-type(2) span.more',
    'click #children span.more',
    'click body > x-count span.more',
  ]);
});

test('the words of a list are those that one sees, without its copy for screen readers', async () => {
  const tab = await record(false, '/chosen');
  await point(tab, '#bob');
  // The list box has no height and repeats Eve and Bob for screen readers. With that copy the
  // words would hold Eve twice. Bob is missing because it is the entry that was clicked.
  expect((await stop()).steps[1]?.beside?.words).toBe('Ann Eve');
});

test('a field is not told from others by what typing shows there, nor by what screen readers hear of it', async () => {
  const tab = await record(false, '/pickers');
  // Clicking writes `9 rooms` into the log of this picker, and typing turns its `Choose` into
  // `Aula`. From then on it differs from the first picker, but through what was done, so a replay
  // would not find these words beforehand.
  await point(tab, 'div + div input');
  await type(tab, 'a');
  const { steps } = await stop();
  expect(steps.at(-1)).toMatchObject({ action: 'fill', value: 'a' });
  expect(steps.at(-1)?.beside).toBeUndefined();
});

test('a field is not named after the calendar that opens in its label', async () => {
  const tab = await record(false, '/day');
  await point(tab, 'input');
  await type(tab, '1');
  // The dialog stands inside the label and opens when the field gets the focus. Read after that,
  // the label would be `Day May 1 2 3`.
  expect((await stop()).steps.slice(1)).toMatchObject([{ label: 'Day' }, { label: 'Day', value: '1' }]);
});

test('of a text that stood there before, it is kept what was only added, in however many goes', async () => {
  const tab = await record(false, '/log');
  for (const key of ['a', 'b']) {
    await point(tab, '#log');
    // The click puts the caret wherever it hits the text, so this moves it to the very end before
    // anything is added.
    await tab.view.press({ key: 'End', control: true });
    await type(tab, 'Enter', key);
    // Leaving the field ends a round of typing, so two fills come of the two rounds.
    await point(tab, '#other');
  }
  const fills = (await stop()).steps.filter(({ action }) => action === 'fill');
  // Eight characters are kept in front, none behind, and none were replaced. Both fills are
  // measured against the text from before the recording; against the first fill, the second would
  // start at 10.
  const change = { start: 'Ran 5 km'.length, end: 0, replaced: 0 };
  expect(fills).toMatchObject([
    { value: 'Ran 5 km\na', change },
    { value: 'Ran 5 km\na\nb', change },
  ]);
});

test('a text that is made bold after it was typed is recorded as bold', async () => {
  const tab = await record(false, '/letter');
  await point(tab, '#text');
  await type(tab, ...'ab');
  // The button cancels its mouse down, so the text keeps the focus, and then makes the whole of it
  // bold. No key is pressed, so the change has to be noticed without any typing.
  await point(tab, '#bold');
  const { steps } = await stop();
  // The first two steps, start page and click, are skipped. Then come the fill without formats,
  // the click on the button, which has none to tell, and a second fill with the range from 0 up to
  // but not including 2.
  expect(steps.slice(2).map(({ formats }) => formats)).toEqual([
    [],
    undefined,
    [{ as: 'b', from: 0, to: 2 }],
  ]);
});

test('a click on a field counts also where its calendar opens under the pointer', async () => {
  const tab = await record(false, '/letter');
  // As the button goes down, the calendar covers the whole window, so the button is let go over
  // another element than the one it was pressed on.
  await point(tab, '#day');
  expect((await stop()).brief).toEqual(['click #day']);
});

test('a long text and several choices are recorded whole', async () => {
  const tab = await record(false, '/long');
  await point(tab, 'textarea');
  await type(tab, 'y');
  await point(tab, 'option');
  // Holding Shift adds the second entry to the first instead of moving on to it.
  await tab.view.press({ key: 'ArrowDown', shift: true });
  const { steps } = await stop();
  // The arrow would choose another entry at the next run, which a site may save at once.
  expect(steps.filter(({ action }) => action === 'press')).toEqual([]);
  // The 3000 characters that stood there and the one that was typed.
  expect(steps.find(({ action }) => action === 'fill')?.value).toHaveLength(3001);
  // The last select step counts, since both choices stand in that one.
  expect(steps.findLast(({ action }) => action === 'select')?.values).toEqual(['a', 'b']);
});

test.each([
  ['a list that a page draws', '#room', 4, ['press ArrowDown Room', 'click Hall']],
  ['tabs', '#day', 2, ['click Month']],
  ['radio buttons', '#small', 2, ['check L']],
])('arrow keys in %s count for the entry to which they lead', async (_what, selector, count, expected) => {
  const tab = await record(false, '/drawn');
  // The focus is set by a script, so that no click is recorded before the keys.
  await tab.view.evaluate(`document.querySelector('${selector}').focus()`);
  // In the drawn list the first arrow opens it and the next three go to Aula, Bar and Hall, which
  // Enter then takes. Tabs and radio buttons change with the arrow itself and need no Enter: two
  // arrows lead from Day to Month and from S to L.
  await type(tab, ...Array(count).fill('ArrowDown'), ...(selector === '#room' ? ['Enter'] : []));
  const { steps } = await stop();
  // Empty parts are dropped, so a click shows no key. The arrow that opened the list is the one
  // press that remains, as without it there would be no entry to click.
  const told = steps.slice(1).map(({ action, key, label }) => [action, key, label].filter(Boolean).join(' '));
  expect(told).toEqual(expected);
});

test('what the keys choose in a list is recorded by its words, without the entries on the way', async () => {
  const tab = await record(false, '/halls');
  await tab.view.call(() => document.querySelector('select')?.focus(), []);
  // The arrows pass Aula and Bar and end at the Aula of the second group, value 3. Its group goes
  // in front of the words, since `Aula` alone would fit two entries.
  await type(tab, 'ArrowDown', 'ArrowDown', 'ArrowDown');
  const { steps } = await stop();
  expect(steps.slice(1)).toMatchObject([
    { action: 'select', label: 'Hall', value: '3', options: ['South Aula'] },
  ]);
});

test('a password or code is never reported, also once it is shown, and typed text is no label', async () => {
  const tab = await record();
  // The page now turns the password field into a plain text field, so its type no longer gives it
  // away when the typing begins.
  await point(tab, '#show');
  await point(tab, '#pw');
  await type(tab, ...'hunter');
  // None of these is of the type password. They can be told by their autocomplete, by the label
  // PIN, by being one of a row of one-letter fields, and by a name with numeric input.
  for (const field of ['#code', '#four', '.digit:nth-child(4)', '[name=code]']) {
    await point(tab, field);
    await type(tab, ...'zebra');
  }
  await point(tab, '#note');
  await type(tab, ...'diary');
  const { brief, steps } = await stop();
  // The secret fields appear as a fill without a value and without a click before it, so that a
  // replay knows where to ask. The ordinary field at the end has both.
  expect(brief).toEqual([
    'click #show',
    'fill #pw',
    'fill #code',
    'fill #four',
    'fill p > input:nth-of-type(4)',
    'fill input[name="code"]',
    'click #note',
    'fill #note diary',
  ]);
  // Looks through the steps as a whole, so that a secret in a label or in the words beside a
  // control would be found, too.
  expect(JSON.stringify(steps)).not.toMatch(/hunter|zebra/);
  expect(steps.at(-1)?.label).toBeUndefined();
});

test('what is typed into the editors of a page is kept, each with the frame that it stands in', async () => {
  const tab = await record(false, '/editors');
  // Writes a new document into the frame while the recording runs. Opening it this way drops the
  // listeners that were set there, and the frame does not load a new address that would tell of
  // it.
  await tab.view.evaluate(
    `const { contentDocument: written } = code;
     written.open(); written.write('<textarea style="width: 95%; height: 90vh">'); written.close();`,
    { world: 'page' },
  );
  for (const [frame, text] of Object.entries({ '#text': 'ab', '#notes': 'cd', '#code': 'ef' })) {
    await point(tab, frame);
    await type(tab, ...text);
  }
  const typed = (await stop()).steps.filter(({ action }) => action === 'fill');
  // Selectors hold within their frame: `body` occurs twice here, and the page has a `textarea` of
  // its own outside the frames, so the frame belongs to each step.
  expect(typed).toMatchObject([
    { frame: '#text', selector: 'body', value: 'ab' },
    { frame: '#notes', selector: 'body', value: 'cd' },
    { frame: '#code', selector: 'textarea', value: 'ef' },
  ]);
});

test('a page can add no step, by the console or by events of its own', async () => {
  const tab = await record();
  // Runs in the world of the page, where its scripts live. There it tries three ways: it listens
  // in on `console.info`, prints a line that looks like a report, and clicks a button by script.
  await tab.view.evaluate(
    `window.heard = []; console.info = (line) => heard.push(line);
     console.log('__ORVAN_WORKFLOW_EVENT__{"action":"click","selector":"#pay"}'); go.click();`,
    { world: 'page' },
  );
  await point(tab, '#show');
  expect((await stop()).brief).toEqual(['click #show']);
  // Nothing was heard on the console of the page although a click had been recorded since, so the
  // recorder does not report by way of it.
  expect(await tab.view.evaluate('heard', { world: 'page' })).toEqual([]);
});

test('the recording goes on in a tab that is opened, through its documents, and in the first', async () => {
  const first = await record();
  await point(first, '#next');
  const second = await stage.loaded(`${site.origin}/next`);
  await expect.poll(() => second.view.evaluate('typeof __orvanWorkflowRecorderFlush')).toBe('function');
  await point(first, '#show');
  // In the steps below this is a `goto` of the first tab: it shows the address, while the second
  // stays as it was and takes the next click.
  await stage.host.open({ url: second.currentUrl, bounds });
  await point(second, '#on');
  await stage.loaded(`${site.origin}/last`);
  const { brief, steps, endUrl } = await stop();
  expect(brief).toEqual(['click #next', 'goto', 'click #show', 'goto', 'click #on', 'goto']);
  // The tabs are numbered in the order in which they came in. The new tab opens as 1, the click on
  // `#show` and the `goto` after it belong to 0, and the click on `#on` with the page that it
  // leads to belongs to 1 again.
  expect(steps.slice(2).map(({ tab }) => tab)).toEqual([1, 0, 0, 1, 1]);
  expect(endUrl).toBe(`${site.origin}/last`);
});

test('a private tab is not recorded, and a cancelled recording is gone', async () => {
  await record();
  // The refused start comes while another recording is running, which is then ended by `cancel`.
  // After that there is nothing left for `stop` to return.
  await expect(record(true)).rejects.toThrow('Workflow recording is unavailable in incognito tabs.');
  recorder.cancel();
  await expect(recorder.stop()).rejects.toThrow('No workflow recording is active.');
});
