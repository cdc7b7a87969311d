import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';

import { middleOf } from '#shell/testing/middle-of.ts';
import { shellsOnOneEngine } from '#shell/testing/shells-on-one-engine.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { PageView } from '#shell/types/index.ts';
import { createAuthorizedIpcRegistrar } from '../bridge/authorized-ipc.ts';
import { createPersonalDetailsPrompt } from './chooser/chooser.ts';
import { createPersonalDetailsController, type PersonalDetailsContext } from './controller.ts';
import { createFormUrlHistory } from './details/form-url-history.ts';
import { createPersonalDetailsStore } from './details/personal-details-store.ts';
import type { Sealing } from './details/sealed-file.ts';
import { personalDetailsScript } from './pages/page-script.ts';

const startShell = shellsOnOneEngine({ oneWindow: true, switches: { 'ignore-certificate-errors': '' } });

const CHECKOUT = `<!doctype html><title>Checkout</title><style>input, select { display: block; margin: 8px }</style>
<form>
  <input id="name" autocomplete="shipping name"><input id="email" type="email">
  <select id="country" autocomplete="country-name"><option value=""></option><option value="GB">United Kingdom</option></select>
  <input id="card" autocomplete="cc-number"><input id="unseen" autocomplete="cc-csc" style="opacity: .01">
  <input id="month" type="month" autocomplete="cc-exp"><input id="site" type="url" name="site">
  <textarea id="note" rows="4"></textarea><button type="button">Pay</button>
  <select id="size"><option value="">Choose</option><option>Small</option><option>Large</option></select>
  <input id="search" autocomplete="off">
</form>`;

/** A text field of another site in the checkout. */
const FRAME = '<!doctype html><input id="inner" name="town" autocomplete="address-level2">';

const SAVED = {
  city: 'London',
  givenName: 'Ada',
  familyName: 'Lovelace',
  email: 'ada@example.test',
  country: 'united kingdom',
  cardNumber: '4111 1111-1111 1111',
  cardSecurityCode: '123',
  cardExpiry: '3/2030',
};

const CLICK_AGAIN_MS = 5_000;

const sealing: Sealing = {
  encrypt: async (text) => Buffer.from(text).map((byte) => byte ^ 0x5a),
  decrypt: async (sealed) =>
    Buffer.from(sealed)
      .map((byte) => byte ^ 0x5a)
      .toString(),
};

/** A checkout in a real engine, with everything behind it but the profile and the system's owner check. */
async function open() {
  const stack = new AsyncDisposableStack();
  onTestFinished(() => stack.disposeAsync());
  const root = await mkdtemp(join(tmpdir(), 'orvanta-details-'));
  stack.defer(() => rm(root, { recursive: true, force: true }));
  const site = stack.use(await startTestSite({ '/checkout': CHECKOUT, '/frame': FRAME }, { secure: true }));
  const { shell, messages, openWindow, partition } = stack.use(await startShell());
  const window = await openWindow();
  const page = await shell.views.create({
    window,
    partition,
    bounds: { x: 0, y: 100, width: 900, height: 500 },
    visible: true,
    scripts: [personalDetailsScript],
  });

  const store = createPersonalDetailsStore(root, sealing);
  const history = createFormUrlHistory(root, { sealing });
  await store.write(SAVED);
  const world = { context: {} as Partial<PersonalDetailsContext>, ready: Promise.resolve() };
  const authorize = vi.fn(async () => true);
  const manage = vi.fn();
  const ipc = createAuthorizedIpcRegistrar(messages);
  const chooser = createPersonalDetailsPrompt({ views: shell.views, ipc, manage });
  const controller = createPersonalDetailsController({
    context: (view) => {
      const usual = { profileId: 'ada', root, enabled: true, incognito: false, active: true };
      return view === page ? { ...usual, topOrigin: site.origin, ...world.context } : undefined;
    },
    store: () => store,
    history: () => history,
    authorize,
    choose: chooser.show,
  });
  const isPage = ({ view }: { view: PageView }) => view === page;
  const answers = vi.fn();
  ipc.handle('orvan-browser-page:personal-details', isPage, async (...given) => {
    await world.ready;
    const answer = await controller.suggest(...(given as Parameters<typeof controller.suggest>));
    answers(answer);
    return answer;
  });
  ipc.handle('orvan-browser-page:remember-form-url', isPage, (sender, field) =>
    controller.remember(sender, field),
  );
  ipc.handle('orvan-browser-page:autofill-control', isPage, chooser.control);
  await page.load(`${site.origin}/checkout`);

  const findCard = () => window.views.find((view) => view !== window.page && view !== page);
  /** What the list offers, as soon as it is there. */
  const offered = async () => {
    const read = async () => {
      const card = findCard();
      const rows = card?.state.visible
        ? await card.call(
            () => [...document.querySelectorAll('#rows button')].map((row) => row.textContent),
            [],
          )
        : [];
      return rows.length > 0 && rows;
    };
    return vi.waitUntil(() => read().catch(() => false)) as Promise<string[]>;
  };
  async function choose(text: string): Promise<void> {
    await expect.poll(offered).toContainEqual(expect.stringContaining(text));
    await findCard()?.call(
      (text) => {
        const rows = [...document.querySelectorAll<HTMLElement>('#rows button, #manage')];
        // The list goes with the choice, and this has to be told first.
        setTimeout(() => rows.find((row) => row.textContent.includes(text))?.click());
      },
      [text],
    );
  }
  async function click(selector: string): Promise<void> {
    await page.pointer({ type: 'click', ...(await middleOf(page, selector)) });
  }
  const press = (key: string) => page.press({ key });
  const textIn = (selector: string) =>
    page.call((selector) => document.querySelector<HTMLInputElement>(selector)?.value, [selector]);

  return {
    site,
    root,
    window,
    page,
    world,
    authorize,
    answers,
    chooser,
    findCard,
    offered,
    choose,
    click,
    press,
    textIn,
    history,
  };
}

test('a checkout is filled with what the person chooses, its card only when the owner has confirmed', async () => {
  const { root, page, authorize, offered, choose, click, textIn } = await open();
  await click('#name');
  expect(await offered()).toEqual(['Ada LovelaceFull name']);
  await choose('Ada Lovelace');
  await expect.poll(() => textIn('#name')).toBe('Ada Lovelace');
  await click('#email');
  await choose('ada@example.test');
  await expect.poll(() => textIn('#email')).toBe('ada@example.test');
  expect(authorize).not.toHaveBeenCalled();

  authorize.mockResolvedValueOnce(false);
  await click('#card');
  await choose('•••• 1111');
  await expect.poll(() => authorize.mock.calls.length).toBe(1);
  await click('#month');
  await choose('Saved · device confirmation');
  await expect.poll(() => textIn('#month')).toBe('2030-03');
  expect(await textIn('#card')).toBe('');

  const file = await readFile(join(root, 'data/personal-details.json'), 'utf8');
  expect(file).toContain('Lovelace');
  expect(file).not.toContain('4111');
  expect(page.state.url).toContain('/checkout');
});

test('the keyboard chooses from the list without leaving the field', async () => {
  const { page, answers, findCard, offered, click, press, textIn } = await open();
  await click('#name');
  await offered();
  // Into the next field, which is offered its own.
  await press('Tab');
  await expect.poll(() => offered().then(([row]) => row)).toContain('ada@example.test');
  // The page has a use of its own for them.
  await page.evaluate(`document.forms[0].addEventListener('keydown', ({ key }) => (document.title += key))`);
  await press('ArrowDown');
  await press('Enter');
  await expect.poll(() => textIn('#email')).toBe('ada@example.test');

  await press('Tab');
  await expect.poll(() => offered().then(([row]) => row)).toContain('united kingdom');
  expect(await page.evaluate('document.title')).toBe('CheckoutTab');
  await press('Escape');
  await expect.poll(() => findCard()).toBeUndefined();
  expect(await textIn('#country')).toBe('');
  await click('#name');
  await offered();
  const before = answers.mock.calls.length;
  await page.insertText('zz');
  // Nothing saved begins so.
  await expect.poll(() => answers.mock.calls.length).toBeGreaterThan(before + 1);
  expect(findCard()).toBeUndefined();
});

test('whoever writes a longer text has its arrow keys and Enter, whatever was offered there at first', async () => {
  const { page, findCard, offered, click, press, textIn } = await open();
  await click('#note');
  await offered();
  await page.insertText('one');
  await expect.poll(() => findCard()).toBeUndefined();
  await press('Enter');
  await page.insertText('two');
  await press('ArrowUp');
  await press('Enter');
  await expect.poll(() => textIn('#note')).toBe('one\n\ntwo');
});

test('the arrow keys are those of a drop-down list, and of a page with suggestions of its own', async () => {
  const { page, world, answers, findCard, offered, click, press, textIn } = await open();
  await click('button');
  for (const key of ['Tab', 'ArrowDown', 'ArrowDown']) await press(key);
  await expect.poll(() => textIn('#size')).toBe('Large');
  expect(answers).not.toHaveBeenCalled();

  const ready = Promise.withResolvers<void>();
  world.ready = ready.promise;
  await page.evaluate(`document.querySelector('#email').addEventListener('keydown', (event) => {
    event.preventDefault();
    document.title += event.key;
  })`);
  await click('#email');
  for (let times = 0; times < 3; times += 1) await press('ArrowDown');
  await expect.poll(() => page.evaluate('document.title')).toBe('CheckoutArrowDownArrowDownArrowDown');
  ready.resolve();
  await expect.poll(() => answers.mock.calls).toEqual([[null]]);
  await expect.poll(() => findCard()).toBeUndefined();

  // Where the site has said that it wants no help, the list comes when it is called, and not while one types.
  answers.mockClear();
  await click('#search');
  await offered();
  await page.insertText('a');
  await expect.poll(() => findCard()).toBeUndefined();
  await page.call(() => new Promise((resolve) => setTimeout(resolve, 300)), []);
  for (const key of ['Escape', 'ArrowDown']) await press(key);
  expect(await offered()).toContain('Ada LovelaceFull name');
  await press('Escape');
  await expect.poll(() => answers.mock.calls).toEqual([[null], [null]]);
});

test('an Enter that was meant for the list never sends the form, and any other does', async () => {
  const { page, world, offered, click, press, textIn } = await open();
  const pressByHand = async (...keys: string[]) => {
    for (const key of keys) {
      await press(key);
      await sleep(30);
    }
  };
  const sent = () => page.evaluate('document.title');
  /** As an agent does while the person is in another field. */
  const fillInEmail = () =>
    page.evaluate(`{
      const [name, email] = document.querySelectorAll('input');
      email.focus();
      email.select();
      document.execCommand('insertText', false, 'ada@other.test');
      name.focus();
    }`);
  await page.evaluate(`{
    const [form] = document.forms;
    form.append(document.createElement('button'));
    form.addEventListener('submit', (event) => {
      event.preventDefault();
      document.title += ' sent';
    });
  }`);
  await click('#name');
  await offered();
  await pressByHand('ArrowDown');
  await fillInEmail();
  await pressByHand('Enter');
  expect(await sent()).toBe('Checkout');

  // The list takes its time.
  const ready = Promise.withResolvers<void>();
  world.ready = ready.promise;
  await pressByHand('ArrowDown', 'Enter');
  expect(await sent()).toBe('Checkout');
  // The one that was called before has yet to go.
  await fillInEmail();
  await pressByHand('ArrowDown', 'Enter');
  expect(await sent()).toBe('Checkout');
  ready.resolve();
  await offered();
  await pressByHand('Enter');
  await expect.poll(() => textIn('#name')).toBe('Ada Lovelace');
  expect(await sent()).toBe('Checkout');

  await pressByHand('Enter');
  await expect.poll(sent).toBe('Checkout sent');
  await click('#email');
  await pressByHand('Enter');
  await expect.poll(sent).toBe('Checkout sent sent');
});

test('somebody is choosing while they turn to the list, for some seconds, and not while they write', async () => {
  const { page, chooser, offered, click, press } = await open();
  expect(chooser.isChoosingIn(page)).toBe(false);
  await click('#name');
  await offered();
  expect(chooser.isChoosingIn(page)).toBe(true);
  await expect.poll(() => chooser.isChoosingIn(page)).toBe(false);
  await press('ArrowDown');
  await expect.poll(() => chooser.isChoosingIn(page)).toBe(true);
  await press('Escape');
  await expect.poll(() => chooser.isChoosingIn(page)).toBe(false);

  await page.insertText('A');
  await expect.poll(offered).toContain('Ada LovelaceFull name');
  expect(chooser.isChoosingIn(page)).toBe(false);
});

test('the list goes when the person turns to the address or to Ask, and they keep the keyboard there', async () => {
  const { window, page, findCard, offered, click, textIn } = await open();
  for (const from of ['the field', 'the list']) {
    await click('#name');
    await offered();
    if (from === 'the list') await findCard()?.focus();
    await window.page.focus();
    await expect.poll(() => findCard() === undefined, { message: from }).toBe(true);
    await window.page.call(() => {}, []);
    expect([window.page.state.focused, page.state.focused], from).toEqual([true, false]);
  }
  expect(await textIn('#name')).toBe('');
});

test.each([
  ['the heading', 'header strong'],
  ['a row that has only just come', '#rows button'],
])('whoever clicks on %s of the list writes on in the field', async (_, part) => {
  const { page, findCard, offered, click, textIn } = await open();
  await click('#name');
  await offered();
  const card = findCard() as PageView;
  // It stays new, however busy the machine is.
  await card.evaluate(`void setInterval(() => dispatchEvent(new Event('moved')), 20)`);
  await card.pointer({ type: 'click', ...(await middleOf(card, part)) });
  await expect.poll(() => findCard()).toBeUndefined();
  await expect.poll(() => page.evaluate('document.hasFocus() && document.activeElement.id')).toBe('name');
  await expect.poll(() => page.state.focused).toBe(true);
  expect(await textIn('#name')).toBe('');
});

test('what nobody can see, a private page or a page in the background asks for, it does not get', async () => {
  const { page, world, answers, findCard, click, offered } = await open();
  await click('#unseen');
  // A press on the button that the page passes off as one on the field.
  await page.call(() => {
    const field = document.getElementById('email');
    const button = document.querySelector('button');
    button?.addEventListener('pointerdown', ({ pointerId }) => field?.setPointerCapture(pointerId));
    button?.addEventListener('mousedown', (event) => {
      event.preventDefault();
      field?.focus();
    });
  }, []);
  await click('button');
  expect(await page.call(() => document.activeElement?.id, [])).toBe('email');
  await click('#name');
  await offered();
  // Neither of them has even asked.
  expect(answers).not.toHaveBeenCalled();
  await page.press({ key: 'Escape' });
  await expect.poll(() => answers.mock.calls).toEqual([[null]]);
  for (const context of [{ incognito: true }, { active: false }, { enabled: false }]) {
    world.context = context;
    answers.mockClear();
    await click('#name');
    await expect.poll(() => answers.mock.calls).toEqual([[null]]);
    expect(findCard()).toBeUndefined();
  }
});

test('a typed address is kept for its field, and a frame of another site gets the list at its field', async () => {
  const { site, page, history, findCard, choose, click, press, textIn } = await open();
  await click('#site');
  await page.insertText('https://ada.example/blog');
  await press('Tab');
  const owner = { topOrigin: site.origin, origin: site.origin, frameUrl: page.state.url };
  const fieldKey = JSON.stringify(['site', 'url', '', [], '']);
  await expect
    .poll(() => history.suggestions(owner, { type: 'url', autocomplete: '', fieldKey }))
    .toMatchObject([{ value: 'https://ada.example/blog' }]);

  await page.call(
    (url) => {
      document.body.innerHTML = `<iframe src="${url}" style="position: fixed; left: 300px; top: 60px"></iframe>`;
    },
    [`${site.otherOrigin}/frame`],
  );
  const frame = await vi.waitUntil(() => page.frames.find(({ url }) => url.endsWith('/frame')));
  await vi.waitUntil(() => frame.call(() => document.readyState === 'complete', []).catch(() => false));
  // A frame that has only just come gets no clicks before it has been painted, and no list before the host knows it.
  await vi.waitUntil(async () => {
    await page.pointer({ type: 'click', x: 340, y: 82 });
    return vi.waitUntil(() => findCard()?.state.visible, CLICK_AGAIN_MS).catch(() => false);
  });
  // As a real click in the list does.
  await findCard()?.focus();
  await choose('London');
  await expect.poll(() => frame.call(() => document.querySelector('input')?.value, [])).toBe('London');
  expect(findCard()).toBeUndefined();
  expect(await textIn('#site')).toBeUndefined();
});
