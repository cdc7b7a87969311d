import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import { isFilledIn } from '../contract.ts';
import { crash, TAB_AREA, tabsOnOneEngine } from '../testing/open-test-tabs.ts';

const openTestTabs = tabsOnOneEngine();

const [SAVED, UNSAVED] = ['Ring twice', ', please'];
const NOTE = `${SAVED}${UNSAVED}`;
const HALLS = ['None', 'East', 'West'];

interface Row {
  readonly name: string;
  hall: string;
  packed: boolean;
  note: string;
}

/** An order whose page saves each field by itself, as soon as the event comes. */
async function startOrder(event: string) {
  const rows: Row[] = ['Chair', 'Lamp', 'Table'].map((name) => ({
    name,
    hall: 'None',
    packed: false,
    note: '',
  }));
  const saved: string[] = [];
  const entry = ({ name, hall, packed, note }: Row) => `<li><b>${name}</b>
    <select>${HALLS.map((one) => `<option ${one === hall ? 'selected' : ''}>${one}</option>`).join('')}</select>
    <label>Packed <input type="checkbox" ${packed ? 'checked' : ''}></label><input value="${note}"></li>`;
  const site = await startTestSite({
    '/order': (_, response) =>
      response.end(`<!doctype html><title>Order</title><ul>${rows.map(entry).join('')}</ul>
        <p><select><option>Question<option>Praise</select><input type="checkbox"></p><script>
        const save = ({ target }) => {
          const row = target.closest('li');
          const [hall, packed, note] = row.querySelectorAll('select, input');
          const now = { name: row.querySelector('b').textContent, hall: hall.value, packed: packed.checked, note: note.value };
          fetch('/save', { method: 'PUT', body: JSON.stringify(now) });
        };
        for (const type of ['change', '${event}']) document.querySelectorAll('li select, li [type=checkbox]').forEach((one) => one.addEventListener(type, save));
        document.querySelectorAll('input:not([type])').forEach((one) => one.addEventListener('${event}', save));
      </script>`),
    '/save': async (request, response) => {
      const body = await text(request);
      saved.push(body);
      const now: Row = JSON.parse(body);
      Object.assign(rows.find(({ name }) => name === now.name) ?? {}, now);
      response.end();
    },
  });
  return { site, rows, saved };
}

test.each(['change', 'blur', 'input'])(
  'a page that saves each field at its %s event sends nothing when it comes back, and a text stands in its row again',
  async (event) => {
    const { site, rows, saved } = await startOrder(event);
    await using _site = site;
    await using stage = await openTestTabs();
    await stage.openWindow();
    const url = `${site.origin}/order`;
    const tab = await stage.open(url);
    const { view } = tab;
    const goTo = (field: string) => view.evaluate(`document.querySelector('${field}').focus()`);
    const put = async (key: string, field: string) => {
      await goTo(field);
      await view.press({ key });
    };
    await view.focus();
    await put('W', 'li select');
    await expect.poll(() => rows).toMatchObject([{ hall: 'West' }, {}, {}]);
    await put(' ', 'li + li [type=checkbox]');
    await expect.poll(() => rows).toMatchObject([{}, { packed: true }, {}]);
    await goTo('li + li label + input');
    await view.insertText('Blue');
    await goTo('p select');
    await expect.poll(() => rows).toMatchObject([{}, { note: 'Blue' }, {}]);
    await put('P', 'p select');
    await put(' ', 'p input');
    await goTo('li:last-child label + input');
    await view.insertText(SAVED);
    await goTo('p input');
    await expect.poll(() => rows[2]?.note).toBe(SAVED);
    await expect.poll(stage.leftPages).toContain('"quiet": true');
    await goTo('li:last-child label + input');
    await view.press({ key: 'End' });
    await view.insertText(UNSAVED);
    await expect.poll(stage.leftPages).toContain(NOTE);
    await expect.poll(() => rows[2]?.note).toBe(event === 'input' ? NOTE : SAVED);

    await crash(stage, tab);
    // Somebody else goes on with the order meanwhile.
    Object.assign(rows[0] ?? {}, { hall: 'None' });
    Object.assign(rows[1] ?? {}, { packed: false });
    rows.reverse();
    const before = saved.length;
    await stage.tabs.reloadBrowserPage(tab);
    await stage.loaded(url);
    const shown = () =>
      view.evaluate(`[...document.querySelectorAll('li, p')].map((row) =>
        [...row.querySelectorAll('select, input')].map((one) => (one.type === 'checkbox' ? one.checked : one.value)))`);
    const left = [
      ['None', false, NOTE],
      ['None', false, 'Blue'],
      ['None', false, ''],
      // Nobody has sent that.
      ['Praise', true],
    ];
    await expect.poll(shown).toEqual(left);
    expect(saved.slice(before)).toEqual([]);

    // As if they had never been away.
    await view.focus();
    await view.press({ key: 'Tab' });
    await expect.poll(() => rows.map(({ note }) => note)).toEqual([NOTE, 'Blue', '']);
    expect(await shown()).toEqual(left);
  },
);

test('a page that saves a little after each change sends nothing when it comes back, also where the next field was in use by then', async () => {
  const order: Record<string, unknown> = { hall: 'None', packed: false, title: '', place: '' };
  const saved: string[] = [];
  let valuesTake = 0;
  await using site = await startTestSite({
    '/order': `<!doctype html><title>Order</title><select id="hall"><option>None<option>West</select>
      <input type="checkbox" id="packed"><input id="title"><input id="place"><script>
      const fields = [...document.querySelectorAll('select, input')];
      const member = ({ type }) => (type === 'checkbox' ? 'checked' : 'value');
      const save = (field) => fetch('/save', { method: 'PUT', body: JSON.stringify({ [field.id]: field[member(field)] }) });
      for (const field of fields) field.oninput = () => setTimeout(save, 400, field);
      fetch('/values').then((response) => response.json()).then((order) => {
        for (const field of fields) field[member(field)] = order[field.id];
        document.title = 'Ready';
      });</script>`,
    '/values': async (_, response) => {
      await sleep(valuesTake);
      response.end(JSON.stringify(order));
    },
    '/save': async (request, response) => {
      const body = await text(request);
      saved.push(body);
      Object.assign(order, JSON.parse(body));
      response.end();
    },
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/order`;
  const tab = await stage.open(url);
  const { view } = tab;
  const shown = () => view.evaluate('[document.title, hall.value, packed.checked, title.value, place.value]');
  await expect.poll(shown).toEqual(['Ready', 'None', false, '', '']);
  await view.focus();
  await view.evaluate('hall.focus()');
  for (const key of ['W', 'Tab', ' ', 'Tab']) await view.press({ key });
  await view.insertText('Boat trip');
  await view.press({ key: 'Tab' });
  await view.insertText('Harbour');
  await expect
    .poll(() => order)
    .toEqual({ hall: 'West', packed: true, title: 'Boat trip', place: 'Harbour' });
  await expect.poll(stage.leftPages).toMatch(/"saved": true.*"saved": true/s);

  await crash(stage, tab);
  // Somebody else goes on with the order meanwhile, and its site is slow.
  Object.assign(order, { hall: 'None', packed: false, title: 'Cancelled', place: 'Nowhere' });
  valuesTake = 1500;
  const before = saved.length;
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(shown).toEqual(['Ready', 'None', false, 'Cancelled', 'Nowhere']);
  await sleep(600);
  expect(saved.slice(before)).toEqual([]);
});

test('choices outlast the values that their page sets a moment after it has loaded', async () => {
  const halls = HALLS.map((hall) => `<option>${hall}</option>`).join('');
  const tick = '<input type="checkbox">';
  await using site = await startTestSite({
    '/settings': `<!doctype html><title>Settings</title><select>${halls}</select><p>${tick}</p><script>
      const [hall, more] = document.querySelectorAll('select, p');
      fetch('/values').then(() => { hall.value = 'None'; more.innerHTML = '${tick}'; document.title = 'Ready'; });</script>`,
    '/values': async (_, response) => {
      await sleep(900);
      response.end();
    },
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/settings`;
  const tab = await stage.open(url);
  const { view } = tab;
  const chosen = () =>
    view.evaluate(
      `[document.title, document.querySelector('select').value, document.querySelector('input').checked]`,
    );
  await expect.poll(chosen).toEqual(['Ready', 'None', false]);
  await view.focus();
  for (const [field, key] of [
    ['select', 'W'],
    ['input', ' '],
  ] as const) {
    await view.evaluate(`document.querySelector('${field}').focus()`);
    await view.press({ key });
  }
  await expect.poll(stage.leftPages).toContain('West');
  await expect.poll(stage.leftPages).toContain('"value": "true"');

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(chosen).toEqual(['Ready', 'West', true]);
});

test('what was put in place of a suggested time comes back over the next one, but not over what others may have changed', async () => {
  let [time, plan] = ['3:05:09 PM', 'Meet at noon'];
  const times = [time, '4:10:00 PM', '9:41:30 AM'];
  const options = () => times.map((one) => `<option ${one === time ? 'selected' : ''}>${one}`).join('');
  await using site = await startTestSite({
    '/hours': (_, response) =>
      response.end(`<!doctype html><title>Hours</title><form method="post">
        <select>${options()}</select><input id="from" value="${time}">
        <textarea id="reply">On ${time} Bob wrote: hi</textarea><textarea id="plan">${plan}</textarea><button>Send</button></form>
        <input id="until"><script>until.value = '${time}'</script><textarea id="log">${time} called</textarea>`),
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/hours`;
  const tab = await stage.open(url);
  const { view } = tab;
  const shown = () =>
    view.evaluate(`[...document.querySelectorAll('select, input, textarea')].map(({ value }) => value)`);
  await view.focus();
  await view.evaluate('document.querySelector("select").focus()');
  await view.press({ key: '4' });
  for (const field of ['from', 'reply', 'plan', 'until', 'log']) {
    await view.evaluate(`document.getElementById('${field}').select()`);
    await view.insertText(`My ${field}`);
  }
  const written = ['4:10:00 PM', 'My from', 'My reply', 'My plan', 'My until', 'My log'];
  expect(await shown()).toEqual(written);
  await expect.poll(stage.leftPages).toContain('My log');

  [time, plan] = ['9:41:30 AM', 'Meet at the station'];
  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(shown).toEqual(written.with(3, plan).with(5, `${time} called`));
});

test('a text that came back counts as written there before anybody has pressed a key', async () => {
  const field = `<input onchange="fetch('/save', { method: 'PUT' })"><button>Next</button>`;
  await using site = await startTestSite({
    '/order': `<!doctype html><title>Order</title>${field}`,
    '/save': '',
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/order`;
  const tab = await stage.open(url);
  await tab.view.focus();
  await tab.view.evaluate('document.querySelector("input").focus()');
  await tab.view.insertText(NOTE);
  await tab.view.evaluate('document.querySelector("button").focus()');
  await expect.poll(stage.leftPages).toContain('"quiet": true');

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(() => tab.view.evaluate('document.querySelector("input").value')).toBe(NOTE);
  expect(await isFilledIn(tab)).toBe(true);
});

test.each([
  ['leads to another page at once', 'location = this.value', 'GET'],
  ['sends its form at once', 'this.form.submit()', 'POST'],
  [
    'is busy before it sends its form',
    'for (const end = Date.now() + 500; Date.now() < end; ); this.form.submit()',
    'POST',
  ],
])('a list that %s does so only for the person, not when Back loads it anew', async (_, act, method) => {
  const list = `<form method="post" action="/there"><select onchange="${act}"><option>/here<option>/there</select></form><input>`;
  await using site = await startTestSite({ '/here': `<!doctype html><title>Here</title>${list}` });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const [here, there, other] = [`${site.origin}/here`, `${site.origin}/there`, `${site.otherOrigin}/other`];
  const { id } = await stage.host.create({ url: here, bounds: TAB_AREA });
  const { view } = await stage.loaded(here);
  await view.focus();
  await view.evaluate('document.querySelector("input").focus()');
  await view.insertText(NOTE);
  await view.evaluate('document.querySelector("select").focus()');
  await view.press({ key: 'ArrowDown' });
  await stage.loaded(there);
  const sent = () => site.requests.filter((request) => request.url === '/there' && request.method === method);
  expect(sent()).toHaveLength(1);

  await stage.host.open({ id, url: other });
  await stage.loaded(other);
  // As after a restart: what lies before the page is loaded anew.
  await view.continueHistory(view.state.history);
  await view.goToEntry(0);
  await stage.loaded(here);
  const read = 'document.querySelector("input").value';
  await expect.poll(() => view.evaluate(read)).toBe(NOTE);
  expect(await view.evaluate('document.querySelector("select").value')).toBe('/here');
  expect(sent()).toHaveLength(1);
});

const TELLS = `oninput="draft = this.value; fetch('/typing', { method: 'POST' })"`;
test('a tick that somebody makes just before they follow a link is there again when the page is loaded anew', async () => {
  const here = '<!doctype html><title>Here</title><input type="checkbox"><a href="/there">There</a>';
  await using site = await startTestSite({ '/here': here, '/there': '<!doctype html><title>There</title>' });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const { view } = await stage.open(`${site.origin}/here`);
  await view.focus();
  await view.evaluate('document.querySelector("input").focus()');
  for (const key of [' ', 'Tab', 'Enter']) await view.press({ key });
  await stage.loaded(`${site.origin}/there`);

  await view.continueHistory(view.state.history);
  await view.goToEntry(0);
  await stage.loaded(`${site.origin}/here`);
  await expect.poll(() => view.evaluate('document.querySelector("input").checked')).toBe(true);
});

const LEARNS_LATE = 'onchange="draft = this.value"';

test.each([
  ['tells others of the typing, and draws its field again and again', TELLS, 'setInterval(draw, 300)'],
  ['learns of a text when the field is left, and draws it anew', LEARNS_LATE, 'setTimeout(draw, 1000)'],
  [
    'makes another field when it has loaded',
    LEARNS_LATE,
    'setTimeout(() => field().outerHTML = field().outerHTML, 1000)',
  ],
])('a text stays in a page that %s', async (_, events, act) => {
  const chat = (
    script: string,
  ) => `<!doctype html><title>Chat</title><textarea ${events}></textarea><button onclick="sent.value = draft">Send</button>
    <output id="sent"></output><script>
      let draft = '';
      const field = () => document.querySelector('textarea');
      const draw = () => field() !== document.activeElement && (field().value = draft);
      ${script};
    </script>`;
  let visits = 0;
  await using site = await startTestSite({
    '/chat': (_, response) => response.end(chat(visits++ === 0 ? '' : act)),
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  await stage.host.create({ url: `${site.origin}/chat`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.origin}/chat`);
  const { view } = tab;
  await view.focus();
  await view.evaluate('document.querySelector("textarea").focus()');
  await view.insertText(NOTE);
  await expect.poll(stage.leftPages).toContain(NOTE);
  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(`${site.origin}/chat`);
  const read = 'document.querySelector("textarea").value';
  await expect.poll(() => view.evaluate(read)).toBe(NOTE);
  await view.evaluate('new Promise((drawn) => setTimeout(drawn, 1000))');
  await expect.poll(() => view.evaluate(read)).toBe(NOTE);
  await view.focus();
  await view.evaluate('document.querySelector("button").focus()');
  await view.press({ key: 'Enter' });
  await expect.poll(() => view.evaluate('sent.value')).toBe(NOTE);
});

test('what is added to a post that was published, or could not be saved again, comes back under its new heading', async () => {
  const post = { title: '', text: '' };
  let isAway = false;
  await using site = await startTestSite({
    '/post': (_, response) => {
      const heading = post.title ? 'Edit 101' : 'New post';
      response.end(`<!doctype html><title>Post</title><h1>${heading}</h1>
        <input value="${post.title}"><textarea>${post.text}</textarea><button>Publish</button><script>
        const [title, text] = document.querySelectorAll('input, textarea');
        const body = () => JSON.stringify({ title: title.value, text: text.value });
        document.querySelector('button').onclick = () => fetch('/save', { method: 'POST', body: body() });
      </script>`);
    },
    '/save': async (request, response) => {
      const body = await text(request);
      if (!isAway) Object.assign(post, JSON.parse(body));
      response.writeHead(isAway ? 503 : 200).end();
    },
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/post`;
  const tab = await stage.open(url);
  const { view } = tab;
  const saves = () => site.requests.filter((request) => request.url === '/save').length;
  async function write(...texts: string[]): Promise<void> {
    for (const [place, words] of texts.entries()) {
      await view.evaluate(`document.querySelectorAll('input, textarea')[${place}].focus()`);
      await view.press({ key: 'End' });
      await view.insertText(words);
    }
    const before = saves();
    await view.evaluate('document.querySelector("button").focus()');
    await view.press({ key: 'Enter' });
    await expect.poll(saves).toBe(before + 1);
  }
  await view.focus();
  await write('Bees', 'They follow the sun');
  await expect.poll(() => post.title).toBe('Bees');
  await expect.poll(stage.leftPages).toContain('follow the sun');
  isAway = true;
  await write(' and flowers', ' all day');
  await expect.poll(stage.leftPages).toContain('the sun all day');

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  const shown = () =>
    view.evaluate('[...document.querySelectorAll("input, textarea")].map(({ value }) => value)');
  await expect.poll(shown).toEqual(['Bees and flowers', 'They follow the sun all day']);
});

const SENDS_TEXT = 'JSON.stringify({ html: list.innerHTML })';

test.each([
  ['its page has saved stays deleted when somebody deletes it elsewhere', SENDS_TEXT, 200, 'Eggs'],
  ['its page could not save comes back', SENDS_TEXT, 500, 'Eggs and salt'],
  ['its page only tells others of comes back', '"Somebody is typing"', 200, 'Eggs and salt'],
])('a text in an editor that %s', async (_, body, status, expected) => {
  await using site = await startTestSite({
    '/list': `<!doctype html><title>List</title><div id="list" contenteditable><b>Eggs</b></div><script>
      list.oninput = () => fetch('/save', { method: 'POST', body: ${body} });
    </script>`,
    '/save': (_, response) => void response.writeHead(status).end(),
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/list`;
  const tab = await stage.open(url);
  const { view } = tab;
  await view.focus();
  await view.evaluate('list.focus(); getSelection().collapse(list, 1)');
  await view.insertText(' and salt');
  const saves = () => site.requests.filter((request) => request.url === '/save').length;
  await expect.poll(saves).toBe(1);
  await expect.poll(stage.leftPages).toMatch(expected === 'Eggs' ? /"fields": \[\]/ : /and salt/);

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  // The site has time to bring its own text first.
  await view.evaluate('new Promise((over) => setTimeout(over, 2500))');
  await expect.poll(() => view.evaluate('list.innerText')).toBe(expected);
  // The page's own request is on its way a moment after its text is there.
  await expect.poll(saves).toBe(expected === 'Eggs' ? 1 : 2);
});

test('a text for an entry whose fields are shown on demand waits for that very entry, however late it is', async () => {
  const people = ['Anna', 'Ben', 'Cleo'].map(
    (name) => `<tr><td>${name}<td><button onclick="edit(this, '${name}')">Edit</button></tr>`,
  );
  await using site = await startTestSite({
    '/people': `<!doctype html><title>People</title><table>${people.join('')}</table>
      <a href="#" onclick="box.innerHTML = '<h2>Anna</h2><textarea></textarea>'; return false">Write</a><p id="box"></p><script>
      const edit = (button, name) => {
        button.closest('tr').innerHTML =
          \`<td><input value="\${name}"><td><label>Phone <input name="phone"></label><button>Save</button><button>Cancel</button>\`;
      };</script>`,
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/people`;
  const tab = await stage.open(url);
  const { view } = tab;
  const phoneOf = (row: number) => `document.querySelectorAll('tr')[${row}].querySelector('[name=phone]')`;
  const edit = async (row: number) => {
    await view.evaluate(`document.querySelectorAll('tr')[${row}].querySelector('button').focus()`);
    await view.press({ key: 'Enter' });
    await expect.poll(() => view.evaluate(`${phoneOf(row)} !== null`)).toBe(true);
  };
  await view.focus();
  await edit(0);
  await view.evaluate(`${phoneOf(0)}.focus()`);
  await view.insertText('0171 555');
  await expect.poll(stage.leftPages).toContain('0171 555');
  const write = async () => {
    await view.evaluate('document.querySelector("a").focus()');
    await view.press({ key: 'Enter' });
  };
  await write();
  await view.evaluate('document.querySelector("textarea").focus()');
  await view.insertText(NOTE);
  await expect.poll(stage.leftPages).toContain(NOTE);

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await view.focus();
  await edit(1);
  // Until nothing else is put back any more.
  await sleep(16_000);
  expect(await view.evaluate(`${phoneOf(1)}.value`)).toBe('');
  await edit(0);
  await expect.poll(() => view.evaluate(`${phoneOf(0)}.value`)).toBe('0171 555');
  expect(await view.evaluate(`${phoneOf(1)}.value`)).toBe('');
  await write();
  await expect.poll(() => view.evaluate('document.querySelector("textarea").value')).toBe(NOTE);
});

test('a half-written change to an entry of a list is not saved before somebody opens that entry again', async () => {
  const entries = ['Wash moped', 'Feed cat'].map(
    (name) => `<li><button>${name}</button><input value="${name}" hidden></li>`,
  );
  await using site = await startTestSite({
    // It keeps what it hears of, and saves that when the field is left. Its form begins with the last step.
    '/list': `<!doctype html><title>List</title><ul>${entries.join('')}</ul>
      <form><textarea name="step" hidden></textarea><button>Send</button></form><script>
      for (const entry of document.querySelectorAll('li')) {
        const [button, field] = entry.children;
        let text = field.value;
        button.onclick = () => { field.hidden = false; field.value = text; field.focus(); };
        field.oninput = () => (text = field.value);
        field.onblur = () => { fetch('/save?' + text); field.hidden = true; };
      }</script>`,
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/list`;
  const tab = await stage.open(url);
  const { view } = tab;
  const saved = () => site.requests.flatMap((request) => request.url?.match(/save\?(.*)/)?.[1] ?? []);
  const shown = () =>
    view.evaluate('[...document.querySelectorAll("textarea, li input")].map((one) => one.value)');
  const open = async () => {
    await view.evaluate('document.querySelector("li button").focus()');
    await view.press({ key: 'Enter' });
  };
  await view.focus();
  await view.evaluate(
    'document.querySelector("textarea").hidden = false; document.querySelector("textarea").focus()',
  );
  await view.insertText(NOTE);
  await open();
  await view.press({ key: 'End' });
  await view.insertText(' twice');
  await expect.poll(stage.leftPages).toContain('moped twice');

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await view.focus();
  for (const key of ['Tab', 'Tab']) await view.press({ key });
  await expect.poll(shown).toContain(NOTE);
  expect(saved()).toEqual([]);
  await open();
  await view.press({ key: 'Tab' });
  await expect.poll(saved).toEqual(['Wash%20moped%20twice']);
});

type Draw = (name: string, people: readonly string[], box: string) => string;
test.each<[string, Draw]>([
  [
    'that its heading names',
    (name, people, box) =>
      `${people.map((one) => `<a>${one} wrote to you today at noon</a>`).join('')}<h2>${name}</h2>${box}`,
  ],
  [
    'whose name stands only where it was chosen',
    (name, people, box) =>
      `<ul>${people.map((one) => `<li class="${one === name ? 'selected' : ''}"><i>AM</i> <b>${one}</b>`).join('')}</ul>
        <div><p>Hello</p>${box}</div>`,
  ],
  [
    'from a list of plain lines',
    (name, people, box) => `${people.map((one) => `<div>${one}</div>`).join('')}<h2>${name}</h2>${box}`,
  ],
  [
    'whose name stands in a plain line',
    (name, people, box) =>
      `<nav>${people.map((one) => `<button class="${one === name ? 'on' : ''}"><b>${one}</b> <i>Yesterday</i></button>`).join('')}</nav>
        <div><div class="wide">${name}</div><div class="wide"><p>Yesterday</p></div><div class="wide">${box}</div></div>`,
  ],
  ['with a number', (name, people, box) => `<h2>Ticket #${people.indexOf(name) + 1}</h2>${box}`],
  [
    'among results',
    (name, people, box) =>
      people.map((one) => `<div class="one">${one}<p>Fine</p>${one === name ? box : ''}</div>`).join(''),
  ],
])(
  'a text for one of several at the same address, %s, waits for that, and none for a greeting',
  async (_, draw) => {
    const greetings = ['Good morning', 'Good evening'];
    const page = () => `<!doctype html><title>Chats</title><h1>${greetings.shift()}</h1><input>
    <button onclick="show('Adam Miller')">Next</button><main></main><script>
      const people = ['Anna Meyer', 'Adam Miller', 'Cleo Moore'];
      const show = (name) => {
        document.querySelector('main').innerHTML = (${draw})(name, people, '<textarea placeholder="Message"></textarea>');
      };
      show('Anna Meyer');</script>`;
    await using site = await startTestSite({ '/chats': (_, response) => response.end(page()) });
    await using stage = await openTestTabs();
    await stage.openWindow();
    const url = `${site.origin}/chats`;
    const tab = await stage.open(url);
    const { view } = tab;
    const shown = () =>
      view.evaluate('["input", "textarea"].map((name) => document.querySelector(name).value)');
    const chooseAdam = async () => {
      await view.evaluate('document.querySelector("button").focus()');
      await view.press({ key: 'Enter' });
    };
    await view.focus();
    await chooseAdam();
    await expect.poll(shown).toEqual(['', '']);
    for (const [field, text] of [
      ['input', 'Tea'],
      ['textarea', NOTE],
    ]) {
      await view.evaluate(`document.querySelector('${field}').focus()`);
      await view.insertText(text ?? '');
      await expect.poll(stage.leftPages).toContain(text);
    }

    await crash(stage, tab);
    await stage.tabs.reloadBrowserPage(tab);
    await stage.loaded(url);
    await view.focus();
    await expect.poll(shown).toEqual(['Tea', '']);
    await chooseAdam();
    await expect.poll(shown).toEqual(['Tea', NOTE]);
  },
);

test('a text comes back where its page has changed a little, and waits where the page shows another thing', async () => {
  const box = '<textarea placeholder="Answer"></textarea>';
  const chosen = (one: string, other: string, heading = '') =>
    `<ul>${[one, other].map((name, place) => `<li ${place ? '' : 'class="selected"'}>${name} <small>${place} min ago</small></li>`).join('')}</ul>${heading}${box}`;
  const same = [
    [`<h2>Good morning, Anna</h2>${box}`, `<h2>Good evening, Anna</h2>${box}`],
    [`<h2>Shop 9:15 AM</h2>${box}`, `<h2>Shop 2:40 PM</h2>${box}`],
    [`<h2>Inbox (12)</h2>${box}`, `<h2>Inbox (9)</h2>${box}`],
    [`<h2>Comments <b>3</b></h2>${box}`, `<h2>Comments <b>4</b></h2>${box}`],
    [`<h2>You have 3 new messages</h2>${box}`, `<h2>You have 120 new messages</h2>${box}`],
    [`<h2>New post</h2><textarea oninput="previousSibling.append(' Not saved')"></textarea>`],
    [`<h2>New contact</h2><input oninput="previousSibling.textContent = value">`],
    [`<h2>Mia</h2>${box}`, `<b>Mia</b><h2>Mia is here</h2>${box}`],
    [
      `<div class="current">First advert</div><h2>News</h2>${box}`,
      `<div class="current">Next advert</div><h2>News</h2>${box}`,
    ],
  ];
  const others = [
    [`<h2>How do bees find home?</h2>${box}`, `<h2>Why do leaves turn red?</h2>${box}`],
    [`<h2>Ticket 1</h2>${box}`, `<h2>Ticket 2</h2>${box}`],
    [`<h2>Ticket 1</h2><p>Open</p><h3>Reply</h3>${box}`, `<h2>Ticket 2</h2><p>Open</p><h3>Reply</h3>${box}`],
    [`<h2>Step 2 of 2</h2>${box}`, `<h2>Step 1 of 2</h2>${box}`],
    [
      '<h2>Chat</h2><textarea aria-label="To Anna"></textarea>',
      '<h2>Chat</h2><textarea aria-label="To Bob"></textarea>',
    ],
    [
      '<h2>Chat</h2><label>To Anna <textarea></textarea></label>',
      '<h2>Chat</h2><label>To Bob <textarea></textarea></label>',
    ],
    [chosen('Anna', 'Bob'), chosen('Bob', 'Anna')],
    [chosen('Carl', 'Dora', '<h2>Messages</h2>'), chosen('Dora', 'Carl', '<h2>Messages</h2>')],
    [`<p>Team</p><p>Team Blue</p><h2>Team</h2>${box}`, `<p>Team</p><p>Team Blue</p><h2>Team Blue</h2>${box}`],
  ];
  const pages = [...same, ...others];
  let visits = 0;
  await using site = await startTestSite({
    '/all': (_, response) => {
      const now = visits++ === 0 ? 0 : 1;
      response.end(`<!doctype html><title>All</title><button onclick="show(0)">Show</button><main></main><script>
        const pages = ${JSON.stringify(pages)};
        const show = (now) => {
          document.querySelector('main').innerHTML = pages.map((page) => '<section>' + (page[now] ?? page[0]) + '</section>').join('');
          for (const [place, field] of document.querySelectorAll('input, textarea').entries())
            field.name = String.fromCharCode(97 + place);
        };
        show(${now});</script>`);
    },
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/all`;
  const tab = await stage.open(url);
  const { view } = tab;
  const shown = () =>
    view.evaluate('[...document.querySelectorAll("input, textarea")].map(({ value }) => value)');
  await view.focus();
  const texts = pages.map((_, place) => `My ${place}.`);
  for (const [place, text] of texts.entries()) {
    await view.evaluate(`document.querySelectorAll('input, textarea')[${place}].focus()`);
    await view.insertText(text);
  }
  for (const text of texts) await expect.poll(stage.leftPages).toContain(text);

  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(shown).toEqual(texts.map((text, place) => (place < same.length ? text : '')));
  await view.focus();
  await view.evaluate('document.querySelector("button").focus()');
  await view.press({ key: 'Enter' });
  const waiting = async () => ((await shown()) as string[]).slice(same.length);
  await expect.poll(waiting).toEqual(texts.slice(same.length));
});
