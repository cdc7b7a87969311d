/*
 * Drives the password controller, its page script and its prompt card through whole sign-ins and
 * sign-ups in a real engine. `open` starts a test site and a shell, connects the controller to one
 * page and returns helpers that click, type and press as a person would. The records, the policy
 * and the owner's answer are held in memory, where a test can change them midway. Most steps run
 * asynchronously across processes, so the tests wait for a state to appear: `reach` for a page
 * whose script is configured, `press` for a button of the card.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';

import { middleOf } from '#shell/testing/middle-of.ts';
import { shellsOnOneEngine } from '#shell/testing/shells-on-one-engine.ts';
import { startTestSite, type TestPage } from '#shell/testing/test-site.ts';
import type { PageView } from '#shell/types/index.ts';
import { createAuthorizedIpcRegistrar } from '../bridge/authorized-ipc.ts';
import { createWebsitePasswordController } from './controller.ts';
import type { PasswordPageOwner } from './page-documents.ts';
import { passwordPageScript } from './pages/page-script.ts';
import { createPasswordPrompt } from './prompt/password-prompt.ts';
import { normalizePasswordOrigin, type PasswordRecords, type WebsitePasswordRecord } from './records.ts';

/**
 * The switch makes the engine accept the test site's certificate, whoever issued it.
 */
const startShell = shellsOnOneEngine({ oneWindow: true, switches: { 'ignore-certificate-errors': '' } });

/**
 * A form that posts to its own site, with marked fields and a single submit button, as the form
 * reader requires before it names a button for sending a login.
 */
const login = `<title>Login</title><form method="post" action="/welcome">
<input id="name" autocomplete="username"><input id="password" type="password" autocomplete="current-password">
<button id="send">Log in</button></form>`;

/** A page in a real engine, with everything behind it but the profile and the system's owner check. */
async function open(pages: Record<string, TestPage>) {
  // Registered with the test before anything is started, so that a failure halfway still disposes
  // what exists. Disposal runs in reverse order: the shell goes before the site.
  const stack = new AsyncDisposableStack();
  onTestFinished(() => stack.disposeAsync());
  // The test's pages are spread last, so one of them can replace the usual `/login`.
  const site = stack.use(await startTestSite({ '/login': login, ...pages }, { secure: true }));
  const { shell, messages, openWindow, partition } = stack.use(await startShell());
  const window = await openWindow();
  const bounds = { x: 0, y: 100, width: 900, height: 500 };
  const page = await shell.views.create({
    window,
    partition,
    bounds,
    visible: true,
    scripts: [passwordPageScript],
  });

  // Read anew at each call below, so a change takes effect without setting anything up again.
  const world = {
    list: [] as readonly WebsitePasswordRecord[],
    isOwner: true,
    policy: {} as Partial<PasswordPageOwner>,
  };
  // `update` gets the current list and its result replaces it as a whole. The profile is ignored,
  // since there is just one.
  const records: PasswordRecords = {
    read: async () => world.list,
    change: async (_profile, update) => {
      world.list = update(world.list);
    },
  };
  // A mock, so that a test can refuse once, do something while the question is open, or look at
  // what was asked last.
  const authorize = vi.fn(async () => world.isOwner);
  // Each reading of the clock adds 501 to this, so two readings are at least that far apart
  // however fast the test runs.
  let time = Date.now();
  /** The address of the document whose script was set up last: it misses what the person does before. */
  let readyAt = '';
  const ipc = createAuthorizedIpcRegistrar({
    ...messages,
    // Wraps the registration of every handler to notice when a page's script has been configured.
    handle: (channel, handler) =>
      messages.handle(channel, async (sender, ...args) => {
        // The address is noted only after the handler has finished, so whoever waits for it finds
        // the controller's part done.
        const answer = await handler(sender, ...args);
        if (channel.endsWith('passwords-configure')) readyAt = sender.url;
        return answer;
      }),
  });
  const controller = createWebsitePasswordController({
    // Only the test page has an owner; the card and the window's own page get undefined, as does
    // an address without a usable origin. The policy is spread last and so overrides the usual
    // values.
    ownerOf(view) {
      const origin = view === page ? normalizePasswordOrigin(view.state.url) : null;
      const usual = { incognito: false, enabled: true, autoSignIn: false, offerSetup: false };
      return origin
        ? { ...usual, origin, profileId: 'ada', secure: true, active: true, ...world.policy }
        : undefined;
    },
    records,
    prompt: createPasswordPrompt({
      views: shell.views,
      ipc,
      authorize,
      hasFileProtectionOnly: async () => true,
    }),
    authorize,
    seal: async (text) => Buffer.from(text),
    unseal: async (sealed) => Buffer.from(sealed).toString(),
    // Replaces the whole policy, so an `offerSetup` that a test had set is false again. `readyAt`
    // is cleared before the page is told, which lets `reach` wait for the configuration that
    // follows and not find the earlier one.
    setup(enabled) {
      world.policy = { enabled };
      readyAt = '';
      page.send('orvan-browser-page:passwords-settings-changed');
    },
    onAuthentication: () => {},
    ipc,
    // The person is never too quick for an offer.
    now: () => (time += 501),
  });
  // Navigations within a document and those of subframes keep the main document, so the controller
  // isn't told of them.
  page.on('navigation-started', ({ mainFrame, inPage, arrived }) => {
    if (mainFrame && !inPage) controller.navigating(page, arrived);
  });
  page.on('committed', ({ mainFrame, httpStatus }) => {
    if (mainFrame) controller.committed(page, httpStatus);
  });

  // The card is whichever view is neither the window's own page nor the test page. It is looked up
  // each time, because it comes and goes during a test.
  const findCard = () => window.views.find((view) => view !== window.page && view !== page);
  /** Presses a button of the card, as soon as it is there. */
  async function press(label: string): Promise<void> {
    // Gives a falsy value while the card is absent, hidden or without that button, so that the
    // wait goes on.
    const pressIn = async (card: PageView | undefined) =>
      card?.state.visible &&
      (await card.call(
        (label) => {
          const buttons = [...document.querySelectorAll('button')];
          // A label for assistive technology takes precedence over the text, as in "Fill password
          // for ada".
          const button = buttons.find((one) => (one.ariaLabel ?? one.textContent) === label);
          // The card goes with the answer, and this has to be told first.
          setTimeout(() => button?.click());
          return button !== undefined;
        },
        [label],
      ));
    // A call fails when the card goes away in the middle of it. That counts as not pressed yet,
    // and the next round looks for the card again.
    await vi.waitUntil(() => pressIn(findCard()).catch(() => false));
  }
  // Compares only the beginning, so a bare origin stands for whichever page of that site is ready.
  const reach = (url: string) => vi.waitUntil(() => readyAt.startsWith(url));
  async function load(url: string): Promise<void> {
    // Without this, loading the same address twice would be taken as done at once, from the first
    // document's entry.
    readyAt = '';
    await page.load(url);
    await reach(url);
  }
  async function click(selector: string): Promise<void> {
    await page.pointer({ type: 'click', ...(await middleOf(page, selector)) });
  }
  // The click gives the field the focus, which is where the inserted text goes. It adds to what is
  // there and doesn't clear it.
  async function type(selector: string, text: string): Promise<void> {
    await click(selector);
    await page.insertText(text);
  }
  /** From the page's field to the first account that is offered there. */
  async function enterWithKeyboard(): Promise<void> {
    // The arrow key means the card only once it is visible. Enter then waits until an account has
    // the focus and the card is no longer disabled.
    await vi.waitUntil(() => findCard()?.state.visible);
    await page.press({ key: 'ArrowDown' });
    const chosen = () => findCard()?.call(() => document.activeElement?.ariaLabel, []);
    await expect.poll(chosen).toMatch(/^Fill password for /);
    // A key that is meant for the card comes after the person has seen it.
    await expect
      .poll(() => findCard()?.call(() => document.querySelector('main')?.ariaDisabled, []))
      .toBe(null);
    // The card goes while the key is still down.
    await findCard()
      ?.press({ key: 'Enter' })
      .catch(() => {});
  }
  const textIn = (selector: string) =>
    page.call((selector) => document.querySelector<HTMLInputElement>(selector)?.value, [selector]);

  /** The account that the card names, once it is there. */
  const offeredName = () =>
    findCard()?.call(() => document.querySelector<HTMLInputElement>('#username')?.value, []);

  return {
    site,
    window,
    page,
    world,
    authorize,
    findCard,
    press,
    load,
    reach,
    click,
    type,
    textIn,
    enterWithKeyboard,
    offeredName,
  };
}

// Covers the full circle: the login is sent, saved from the card, offered on the next visit and
// filled after the owner check.
test('a login that worked is saved, and filled in the next time by its owner', async () => {
  const { site, window, world, authorize, findCard, press, load, click, type, textIn, enterWithKeyboard } =
    await open({});
  await load(`${site.origin}/login`);
  // The spaces are typed on purpose: the record below has `ada` without them.
  await type('#name', ' ada ');
  await type('#password', 'secret one');
  await click('#send');
  await press('Save');
  await expect
    .poll(() => world.list)
    .toMatchObject([{ origin: site.origin, username: 'ada', password: 'secret one' }]);

  await load(`${site.origin}/login`);
  await click('#name');
  await vi.waitUntil(() => findCard()?.state.visible);
  // To the address, or to Ask: the offer lay over what is listed there. After a minute it would go by itself.
  await window.page.focus();
  // The limit of 30 seconds lies below that minute, so only the lost focus can explain that the
  // card has gone.
  await expect.poll(() => findCard() === undefined, { timeout: 30_000 }).toBe(true);
  await click('#name');
  await enterWithKeyboard();
  await expect.poll(() => textIn('#password')).toBe('secret one');
  expect(await textIn('#name')).toBe('ada');
  // The owner was asked for a fill, and for this origin.
  expect(authorize.mock.lastCall).toEqual([{ kind: 'fill', origin: site.origin }]);
});

test('a login is offered to be saved once its page no longer says that it loads, also where nothing should be filled in', async () => {
  // With `off` the name field isn't marked as a username. It is still found, as the last such text
  // field before the only password.
  const { site, world, press, load, click, type, offeredName } = await open({
    '/login': login.replace('autocomplete="username"', 'autocomplete="off"'),
    '/welcome': `<p role="alert" id="note">Loading…</p><script>setTimeout(() => note.remove(), 1000)</script>`,
  });
  await load(`${site.origin}/login`);
  await type('#name', 'ada');
  await type('#password', 'secret');
  await click('#send');
  // The name is read from the card itself, so this passes only after the alert no longer holds the
  // offer back.
  await expect.poll(offeredName).toBe('ada');
  await press('Save');
  await expect.poll(() => world.list).toMatchObject([{ username: 'ada', password: 'secret' }]);
});

// The page isn't loaded again after "Enable", so the saved name and password can only be those
// typed before.
test('a password that was typed before its saving was enabled is offered to be saved as well', async () => {
  const { site, world, press, load, type, click, reach } = await open({});
  world.policy = { enabled: false, offerSetup: true };
  await load(`${site.origin}/login`);
  await type('#name', 'ada');
  await type('#password', 'secret');
  await press('Enable');
  await vi.waitUntil(() => world.policy.enabled);
  // The settings message makes the page configure itself again. Sending the form earlier could
  // come before its script knows that saving is enabled.
  await reach(site.origin);
  await click('#send');
  await press('Save');
  await expect.poll(() => world.list).toMatchObject([{ username: 'ada', password: 'secret' }]);
});

test('whoever has gone to the offered accounts and then writes a name writes it in the field', async () => {
  const { site, page, world, findCard, load, click, textIn } = await open({});
  world.list = [{ origin: site.origin, username: 'ada', password: 'secret', createdAt: 1 }];
  await load(`${site.origin}/login`);
  await click('#name');
  await vi.waitUntil(() => findCard()?.state.visible);
  await page.press({ key: 'ArrowDown' });
  await expect.poll(() => findCard()?.state.focused).toBe(true);
  // The key goes to the card, which has the focus, yet the letter has to arrive in the page's
  // field and the card has to go.
  await findCard()?.press({ key: 'e' });
  await expect.poll(() => textIn('#name')).toBe('e');
  await expect.poll(() => findCard()).toBe(undefined);
});

// Two ways of leaving the offered accounts: by the Tab key, and by a script that moves the focus
// while the card has it.
test('accounts go when Tab leads to a field of another kind, and an Enter that was meant for them sends no form', async () => {
  const { site, page, world, findCard, load, click } = await open({
    '/contact': `<form method="post" action="/sent"><input id="email" type="email" autocomplete="username"><input id="phone" type="tel">
      <button>Send</button></form>`,
  });
  world.list = [{ origin: site.origin, username: 'ada', password: 'secret', createdAt: 1 }];
  await load(`${site.origin}/contact`);
  await click('#email');
  await vi.waitUntil(() => findCard()?.state.visible);
  await page.press({ key: 'Tab' });
  await expect.poll(() => page.evaluate('document.activeElement.id')).toBe('phone');
  // After a minute they would go by themselves.
  await expect.poll(() => findCard() === undefined, { timeout: 30_000 }).toBe(true);

  await click('#email');
  await vi.waitUntil(() => findCard()?.state.visible);
  await page.press({ key: 'ArrowDown' });
  await expect.poll(() => findCard()?.state.focused).toBe(true);
  // As an agent does who fills in another field.
  await page.evaluate(`{
    const [email, phone] = document.querySelectorAll('input');
    phone.focus();
    document.execCommand('insertText', false, '1');
    email.focus();
  }`);
  await expect.poll(() => findCard()).toBe(undefined);
  const isSent = () => site.requests.some(({ url }) => url === '/sent');
  // The first Enter was pressed with the accounts in mind, so it must not reach the form. The
  // second one is an ordinary Enter and sends it.
  await page.press({ key: 'Enter' });
  // That nothing happens can't be polled for, so a wrongly sent form gets 300 ms to show up among
  // the requests.
  await sleep(300);
  expect(isSent()).toBe(false);
  await page.press({ key: 'Enter' });
  await expect.poll(isSent).toBe(true);
});

test('a page that comes while the owner is being asked gets nothing', async () => {
  const { site, page, world, authorize, press, load, reach, click, textIn } = await open({});
  const username = 'ada';
  // Both origins have the same account name but different passwords, such as `of` followed by the
  // origin, so the text in the field tells whose record was used.
  world.list = [site.origin, site.otherOrigin].map((origin) => ({
    origin,
    username,
    password: `of ${origin}`,
    createdAt: 1,
  }));
  await load(`${site.origin}/login`);
  // The page changes while the question is open, and the answer is still yes. The approval was
  // given for the first origin and must not fill the document that has come since.
  authorize.mockImplementationOnce(async () => {
    await page.load(`${site.otherOrigin}/login`);
    return true;
  });
  await click('#password');
  await press('Fill password for ada');
  await reach(site.otherOrigin);

  // It gets its own password, and had nothing before.
  await expect.poll(() => textIn('#password')).toBe('');
  // A new choice on the new page asks the owner again, this time for the other origin, as the last
  // line checks.
  await click('#name');
  await press('Fill password for ada');
  await expect.poll(() => textIn('#password')).toBe(`of ${site.otherOrigin}`);
  expect(authorize.mock.lastCall).toEqual([{ kind: 'fill', origin: site.otherOrigin }]);
});

// The second step has no field for a name, so the account has to be carried over from the first
// step's email field.
test('a sign-up gets a strong password in both fields, and a login in two steps its account', async () => {
  const { site, world, press, load, reach, click, type, textIn } = await open({
    '/join': `<form method="post" action="/welcome"><input id="name" type="email">
      <input id="one" type="password" autocomplete="new-password"><input id="two" type="password" autocomplete="new-password">
      <button id="send">Join</button></form>`,
    '/step-1': `<form action="/step-2"><input id="name" type="email"><button id="next">Next</button></form>`,
    '/step-2': `<form method="post" action="/welcome"><input id="password" type="password"><button>Log in</button></form>`,
  });
  await load(`${site.origin}/join`);
  await type('#name', 'ada@example.test');
  await click('#one');
  await press('Save and fill');
  // The generated password has 24 characters, and the same one has to be in both fields.
  await expect.poll(() => textIn('#two')).toHaveLength(24);
  const password = await textIn('#one');
  expect(await textIn('#two')).toBe(password);
  await click('#send');
  await press('Save');
  // Saving happened twice, before filling and after sending, and still leaves one record, which
  // now has the time of its update.
  await expect
    .poll(() => world.list)
    .toEqual([
      expect.objectContaining({ username: 'ada@example.test', password, updatedAt: expect.any(Number) }),
    ]);

  // Another account is put first, so taking simply the first record would fill the wrong password.
  const other = { origin: site.origin, username: 'bea@example.test', password: 'other', createdAt: 1 };
  world.list = [other, ...world.list];
  await load(`${site.origin}/step-1`);
  await type('#name', 'ada@example.test');
  await click('#next');
  await reach(`${site.origin}/step-2`);
  await click('#password');
  await press('Fill password for ada@example.test');
  await expect.poll(() => textIn('#password')).toBe(password);
});

// The search words are in a form without a password, so they are no username. The change form
// names no account either, and the card has to leave the name empty instead of guessing.
test('a changed password is not offered under what was last typed elsewhere on the site', async () => {
  const { site, load, reach, click, type, offeredName } = await open({
    '/search': `<form action="/change"><input id="words"><button id="go">Search</button></form>`,
    '/change': `<form method="post" action="/welcome"><input type="password" autocomplete="current-password">
      <input id="one" type="password" autocomplete="new-password"><button id="send">Change</button></form>`,
  });
  await load(`${site.origin}/search`);
  await type('#words', 'red tulips');
  await click('#go');
  await reach(`${site.origin}/change`);
  await type('#one', 'secret two');
  await click('#send');
  await expect.poll(offeredName).toBe('');
});

test('with automatic sign-in a page is signed in when its owner confirms, and only then', async () => {
  const { site, world, authorize, load, press } = await open({});
  world.policy = { autoSignIn: true };
  world.list = [{ origin: site.origin, username: 'ada', password: 'secret', createdAt: 1 }];
  const isSent = () => site.requests.some(({ method, url }) => method === 'POST' && url === '/welcome');
  // Refuses once only. The second load below gets the usual answer, which is yes.
  authorize.mockResolvedValueOnce(false);
  await load(`${site.origin}/login`);
  // Waiting for this button also makes sure that the refusal has been dealt with before the
  // requests are looked at.
  await press('Close');
  expect(isSent()).toBe(false);

  // Nothing is clicked or typed from here on: the form is filled and sent by itself once the owner
  // check succeeds.
  await load(`${site.origin}/login`);
  await expect.poll(isSent).toBe(true);
  // Signing in is asked for as `login`, unlike the `fill` of an account chosen by hand.
  expect(authorize.mock.lastCall).toEqual([{ kind: 'login', origin: site.origin }]);
});
