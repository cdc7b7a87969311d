/*
 * Runs the application through its whole life: starting, failing to start, losing its engine or
 * its window's page, being launched twice, and quitting. Most tests wait for a known state, break
 * something through the `application` fixture, and poll until the same state is shown again.
 * Polling is needed because a dead page rejects each evaluation; the readers turn that into
 * `undefined` or `false`, so that the next try can succeed. An exit code of 0 and output without
 * "could not" mark an orderly end.
 */
import { readFile, rm } from 'node:fs/promises';
import { PNG } from 'pngjs';

import { HOST_METHODS } from '#shared/bridge/host-methods.ts';
import { hasTestDesktop, startTestDesktop } from '#shell/testing/test-desktop.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { listX11Sources } from '#shell/x11/sources.ts';
import { APPLICATION_ICON_FILE } from '../../apps/desktop-agent/host/app/application-icon.ts';
import { takeInstanceLock } from '../../apps/desktop-agent/shell/system/instance-lock.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

/**
 * Requests to this path are held back in the last test, to make quitting take longer.
 */
const SETTLE = '/usage/v1/billing/settle';

test('opens its window in an empty folder and quits without leaving anything running', async ({
  launch,
  userDataFolder,
}) => {
  // Removes the folder itself and not just its contents, so the application has to make it again.
  await rm(userDataFolder, { recursive: true });
  const application = launch();
  const window = await application.firstWindow();
  expect(window).toMatchObject({ visible: true, title: expect.stringContaining('Orvanta') });
  // The page is offered only what the host answers.
  const offered = await window.evaluate(() => Object.keys(globalThis.window.orvanBrowser ?? {}));
  // An empty list means that no method of HOST_METHODS is missing in the page. On a failure the
  // list names the missing ones.
  expect(Object.keys(HOST_METHODS).filter((method) => !offered.includes(method))).toEqual([]);
  expect(await application.quit()).toBe(0);
});

test.skipIf(!hasTestDesktop)(
  'panels show the brand mark for its window',
  async ({ launch, userDataFolder }) => {
    await rm(userDataFolder, { recursive: true });
    await startTestDesktop();
    await launch({ ORVAN_HEADLESS: '' }).firstWindow();
    // In the middle near the top is the ground of the mark, which scaling leaves as it is.
    const groundOf = (icon: Uint8Array) => {
      const { width, data } = PNG.sync.read(Buffer.from(icon));
      // Picks the pixel a tenth of the way down and halfway across, at four bytes a pixel. For a
      // width of 256 that is row 25, column 128: (25 × 256 + 128) × 4 = 26112. The width has to be
      // even, or the offset would fall inside a pixel.
      const start = (Math.floor(width / 10) * width + width / 2) * 4;
      return data.subarray(start, start + 4).toString('hex');
    };
    const shownIcons = async () => {
      const sources = await listX11Sources({ kinds: ['window'], previews: true });
      return sources.map(({ icon }) => icon && groundOf(icon));
    };
    // The array must match as a whole: one window on the desktop, with the colour of the icon
    // file. A window that has no icon yet gives no colour, and the poll goes on.
    await expect.poll(shownIcons).toEqual([groundOf(await readFile(APPLICATION_ICON_FILE))]);
  },
);

test('says once why it cannot start, and ends', async ({ launch }) => {
  // As on a desktop, where it would rather show a window.
  const application = launch({ ORVAN_BROWSER: 'no-such-browser', ORVAN_HEADLESS: '', DISPLAY: ':0' });
  expect(await application.ended()).toBe(1);
  // With the g flag `match` lists each occurrence, so a single entry proves that the message came
  // once. The 20 characters after the colon end just behind "names ", which keeps the rest of the
  // wording out of the test.
  expect(application.output.match(/could not start: .{20}/g)).toEqual([
    'could not start: ORVAN_BROWSER names ',
  ]);
});

test('a quit while it starts is no failure', async ({ application }) => {
  // Awaits the list of windows and not `firstWindow()`, so that the quit isn't held back until the
  // first window is ready.
  await application.windows();
  expect(await application.quit()).toBe(0);
  expect(application.output).not.toContain('could not');
});

test('told to end as soon as there is an engine, it ends in order', async ({ application }) => {
  // Nothing is awaited before this, unlike in the test above, so the end is asked for earlier
  // still.
  expect(await application.terminate()).toBe(0);
  expect(application.output).not.toContain('could not');
});

test('its window comes back when the engine dies', async ({ application }) => {
  const lost = await application.firstWindow();
  await application.killEngine();
  // The list must hold exactly one window, at the address of the lost one: neither a second window
  // nor a fresh start page will do.
  await expect
    .poll(() => application.windows())
    .toEqual([expect.objectContaining({ visible: true, url: lost.url })]);
});

test.for(['engine', 'page server'] as const)(
  'a window whose page dies comes back, also when the %s dies while it loads again',
  async (dying, { application }) => {
    const window = await application.firstWindow();
    // Two deaths overlap here: the callback kills the window's page, and the named process is to
    // die while that page is loading again. For the page server the callback also waits for the
    // next document to begin. That wait is set up before the kill, or the new document could come
    // unnoticed.
    await application.killChild(dying, async () => {
      // Its scripts are yet to come then.
      const document = dying === 'page server' ? window.nextDocument() : undefined;
      await window.killPage();
      await document;
    });
    // Asks for the windows anew on each try, because the handle from before the deaths may belong
    // to an engine that is gone.
    const isShown = async () => {
      const [returned] = await application.windows();
      return returned?.evaluate(() => document.querySelector('main.app:not([inert])') !== null);
    };
    await expect.poll(() => isShown().catch(() => false)).toBe(true);
  },
);

test('a window whose own page dies has its tabs and the unsent text again, and asks when that goes on', async ({
  application,
}) => {
  await using site = await startTestSite({ '/news': '<title>News</title>' });
  const window = await application.firstWindow();
  // Reads tabs and text in one evaluation, so both belong to the same moment. While the page is
  // dead it gives `undefined`, which matches nothing, and the poll tries again.
  const shown = () =>
    window
      .evaluate(() => ({
        tabs: [...document.querySelectorAll('[data-browser-page-id]')].map((tab) => tab.textContent?.trim()),
        text: document.querySelector<HTMLTextAreaElement>('#start-command')?.value,
      }))
      .catch(() => undefined);
  // The new tab stays in the background, so the start page with its text field remains in front.
  // In here `window` is the test's own handle, hence `globalThis.window` for the one of the page.
  await window.evaluate(
    (url) => globalThis.window.orvanBrowser?.create?.({ url, activate: false }),
    `${site.origin}/news`,
  );
  const page = await window.page();
  // Keys go to whatever has the focus; typed sooner, the text could miss the field.
  await page.locator('#start-command:focus').waitFor();
  await page.keyboard.type('Half a thought');
  const whole = { tabs: expect.arrayContaining([expect.stringContaining('News')]), text: 'Half a thought' };
  await expect.poll(shown).toEqual(whole);

  // Three deaths in a row are mended without a word. Each one waits until all is back, so that the
  // next hits a restored page and not one still loading.
  for (let death = 0; death < 3; death++) {
    await window.killPage();
    await expect.poll(shown).toEqual(whole);
  }
  // The fourth death is the one that brings up the dialog instead of another silent return.
  await window.killPage();
  await expect.poll(application.readDialog).toContain('This window keeps failing');
  await application.press('Try again');
  await expect.poll(shown).toEqual(whole);
  // One request in all: the tab's own page lived on through four deaths of the window's page and
  // wasn't loaded again.
  expect(site.requests.filter(({ url }) => url === '/news')).toHaveLength(1);
});

// The first two entries only fill in the title. The third is the field that is typed in and must
// have the focus again afterwards.
test.for([
  ['an address', 'the window’s page', '#browser-address'],
  ['to Ask', 'the window’s page', '#browser-assistant-command'],
  ['to Ask', 'the engine', '#browser-assistant-command'],
] as const)(
  'whoever types %s when %s dies goes on behind it',
  async ([, dying, typedIn], { application }) => {
    // The website has a field that takes the focus by itself, so the field of the window has to
    // hold its own against it.
    await using site = await startTestSite({ '/news': '<title>News</title><input autofocus>' });
    const window = await application.firstWindow();
    const page = await window.page();
    const box = page.locator('#browser-address');
    await box.fill(`${site.origin}/news`);
    await box.press('Enter');
    await page.locator('[role=tab][aria-selected=true]', { hasText: 'News' }).waitFor();
    const field = page.locator(typedIn);
    // The address field is in view anyway; the one of Ask appears once its panel is open.
    if (!(await field.isVisible())) await page.locator('#browser-ask-orvan').click();
    await field.click();
    await page.keyboard.type('half a tho');
    // The host hears of it before it answers this.
    await window.evaluate(() => globalThis.window.orvanBrowser?.listPages?.());
    await (dying === 'the engine' ? application.killEngine() : window.killPage());
    const typed = async () => {
      const [returned] = await application.windows();
      return returned?.evaluate(() => {
        const active = document.activeElement as HTMLInputElement;
        // Gives null as long as the screen is missing or inert, so a field that has its text back
        // too early doesn't pass.
        return (
          document.querySelector('main.app:not([inert])') && [
            `#${active.id}`,
            active.value,
            active.selectionStart,
          ]
        );
      });
    };
    // The caret at 10 is the end of the ten characters, where typing would go on.
    await expect.poll(() => typed().catch(() => undefined)).toEqual([typedIn, 'half a tho', 10]);
  },
);

test('a window whose own page dies is at the tasks again, or in its empty tab', async ({ application }) => {
  await using site = await startTestSite({ '/news': '<title>News</title>' });
  const window = await application.firstWindow();
  const shown = () =>
    window
      .evaluate(() => ({
        tab: document.querySelector('[role=tab][aria-selected=true]')?.getAttribute('aria-label'),
        field: document.activeElement?.id,
      }))
      .catch(() => undefined);
  const create = (url: string) =>
    window.evaluate((url) => globalThis.window.orvanBrowser?.create?.({ url, activate: false }), url);
  const page = await window.page();
  // This tab gets the label "New tab" like the one that is there from the start, which is why the
  // code below has to tell the two apart by their order.
  await create('about:blank');
  await create(`${site.origin}/news`);
  await page.getByRole('tab', { name: 'News' }).click();
  await page.getByRole('button', { name: 'Tasks' }).first().click();
  // Both must hold at once: the website's tab stays selected while the focus is in the field of
  // the tasks.
  await expect.poll(shown).toEqual({ tab: 'News', field: 'todo-input' });
  await window.killPage();
  await expect.poll(shown).toEqual({ tab: 'News', field: 'todo-input' });

  await window.evaluate(() => {
    const emptyTabs = document.querySelectorAll<HTMLElement>('[role=tab][aria-label="New tab"]');
    // The last tab with this label is the one made from about:blank.
    [...emptyTabs].at(-1)?.click();
  });
  const isInEmptyTab = () =>
    window
      .evaluate(() => {
        const [home, ...others] = document.querySelectorAll('[role=tab][aria-label="New tab"]');
        const selected = document.querySelector('[role=tab][aria-selected=true]');
        const isShown = document.querySelector('#start-command')?.checkVisibility();
        // The selected tab must be one of the later ones with that label. The label alone would
        // also accept a window that fell back to its first tab.
        return isShown && selected !== home && others.includes(selected as Element);
      })
      .catch(() => undefined);
  await expect.poll(isInEmptyTab).toBe(true);
  await window.killPage();
  await expect.poll(isInEmptyTab).toBe(true);
});

test('a window whose own page dies stays in its Space, whichever another window has gone to', async ({
  application,
}) => {
  await using site = await startTestSite({ '/news': '<title>News</title>' });
  const window = await application.firstWindow();
  const page = await window.page();
  const shown = () =>
    window
      .evaluate(() => ({
        tab: document.querySelector('[role=tab][aria-selected=true]')?.getAttribute('aria-label'),
        space: document.querySelector<HTMLElement>('.is-active[data-open-space]')?.dataset.openSpace,
      }))
      .catch(() => undefined);
  await window.evaluate(
    (url) => globalThis.window.orvanBrowser?.create?.({ url, activate: false }),
    `${site.origin}/news`,
  );
  await page.getByRole('tab', { name: 'News' }).click();
  await expect.poll(shown).toMatchObject({ tab: 'News' });
  // Taken before the active Space is changed, as this is what the window must show again after its
  // death.
  const before = await shown();
  // Changes the active Space at the host without a click in this window, as another window would.
  // The reloaded page must go by its own Space and not by this newest choice.
  await window.evaluate(() =>
    globalThis.window.OrvanApi.json('/api/spaces/active', {
      method: 'POST',
      body: { spaceId: 'space-personal' },
    }),
  );
  await window.killPage();
  await expect.poll(shown).toEqual(before);
});

test('other launches hand over to the application, running or starting, which keeps its one window', async ({
  application,
  launch,
  userDataFolder,
}) => {
  await application.windows();
  const early = { arguments: [], workingFolder: userDataFolder, data: {} };
  // Stands for a launch that comes while the application is still starting. `undefined` means that
  // the lock was not given, as the first launch holds it.
  expect(await takeInstanceLock({ folder: userDataFolder, launch: early })).toBeUndefined();
  await application.firstWindow();
  const second = launch({ ORVAN_MODEL_URL: 'http://127.0.0.1:9/v1' });
  // The second launch has to say both that one is running and something about the language model,
  // which it was given a setting for. The s flag lets the pattern run across lines.
  await expect.poll(() => second.output).toMatch(/runs already.*language model/s);
  expect(await application.windows()).toHaveLength(1);
  expect(application.output).not.toContain('could not');
});

test('a launch while it quits waits for its end, and opens it anew', async ({
  application,
  launch,
  service,
}) => {
  const page = await (await application.firstWindow()).page();
  // Unpaid work keeps the runtime a moment longer.
  const { promise: never } = Promise.withResolvers<void>();
  service.interfere(SETTLE, { after: never });
  await say(page, 'Hello', 'start-command');
  // The quit must come after this request is on its way; otherwise nothing would hold the runtime
  // back.
  await expect.poll(() => service.requestsTo(SETTLE)).toHaveLength(1);
  // Not awaited yet: the next launch has to meet an application that is still quitting. The exit
  // code is looked at once the new window is there.
  const ended = application.quit();
  const next = launch();
  expect(await next.firstWindow()).toMatchObject({ visible: true });
  expect(await ended).toBe(0);
});
