import { startTestSite } from '#shell/testing/test-site.ts';
import { openAsk } from '../ask/ask-fixture.ts';
import { expect } from '../fixture/test.ts';
import { test } from '../page-tools/browsing-fixture.ts';
import { drag } from './tear-off.ts';

test('what opens by itself leaves the page the keyboard, and Escape brings it back there', async ({
  desk,
}) => {
  const { ui } = desk;
  await using site = await startTestSite({
    '/': '<title>Letter</title><textarea autofocus></textarea><a href="/file">File</a>',
    '/file': (_, response) =>
      void response.writeHead(200, { 'content-disposition': 'attachment; filename="a.txt"' }).end('a'),
  });
  const letter = await desk.visit(`${site.origin}/`, 'Letter');
  const whoTypes = () =>
    ui.evaluate(async () => {
      const [state, surface] = await Promise.all([
        window.orvanBrowser?.getWindowState?.(),
        window.orvanBrowser?.getSurfacePresentation?.(),
      ]);
      const owner = state?.shellFocused ? 'this page' : 'the letter';
      return `${state?.focused ? owner : 'nobody'}, ${surface?.mode}`;
    });
  await letter.getByRole('textbox').click();
  await expect.poll(whoTypes).toBe('the letter, native');
  const changes = await ui.evaluateHandle(() => {
    const seen: unknown[] = [];
    window.orvanBrowser?.onSurfaceState?.(({ mode }) => seen.push(mode));
    window.orvanBrowser?.onWindowState?.(({ shellFocused }) => shellFocused && seen.push('keyboard'));
    return seen;
  });

  await ui.getByRole('tab', { name: 'Letter' }).hover();
  await ui.locator('#browser-tab-hover-card:popover-open').waitFor();
  await letter.getByText('File').evaluate((link: HTMLElement) => link.click());
  await ui.getByRole('dialog', { name: 'Recent download history' }).getByText('a.txt').waitFor();
  // The end of the download opens the list again, and an Escape then closes that.
  await ui.getByText('a.txt: Downloaded').waitFor({ state: 'attached' });
  await letter.evaluate(() => navigator.geolocation.getCurrentPosition(() => {}));
  const question = ui.getByRole('dialog', { name: 'Location permission' });
  await question.waitFor();
  expect(await ui.evaluate(() => document.activeElement?.localName)).toBe('body');
  expect(await changes.jsonValue()).toEqual([]);
  await question.getByRole('button', { name: 'Dismiss permission request' }).click();
  // The click takes the keyboard along, and gives it back two frames later. That must not come after what follows.
  await expect.poll(() => changes.jsonValue()).toContain('keyboard');
  await ui.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  await expect.poll(whoTypes).toBe('the letter, native');

  // Twice: the second one must not lead away from the page.
  for (const from of ['#browser-address', '#browser-reload']) {
    await ui.evaluate(() => window.orvanBrowser?.focusShell?.());
    await expect.poll(whoTypes).toBe('this page, native');
    await ui.locator(from).evaluate((control: HTMLElement) => {
      control.focus();
      const stroke = { key: 'Escape', bubbles: true, cancelable: true };
      control.dispatchEvent(new KeyboardEvent('keydown', stroke));
    });
    await expect.poll(whoTypes).toBe('the letter, native');
  }

  // A menu that is closed before it has hidden the page.
  await ui.evaluate(() => window.orvanBrowser?.focusShell?.());
  await expect.poll(whoTypes).toBe('this page, native');
  await ui.locator('#browser-more-actions').evaluate(async (button: HTMLElement) => {
    button.click();
    while (!document.querySelector('.browser-more-menu:popover-open'))
      await new Promise(requestAnimationFrame);
    const stroke = { key: 'Escape', bubbles: true, cancelable: true };
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', stroke));
  });
  await expect.poll(whoTypes).toBe('the letter, native');

  // One that has hidden it, and an Escape too many before the page is back.
  await ui.locator('#browser-more-actions').click();
  const isHidden = async () => (await window.orvanBrowser?.getSurfacePresentation?.())?.suspended;
  await expect.poll(() => ui.evaluate(isHidden)).toBe(true);
  await ui.evaluate(() => {
    const stroke = { key: 'Escape', bubbles: true, cancelable: true };
    for (const _ of ['menu', 'page'])
      document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', stroke));
  });
  await expect.poll(() => ui.evaluate(isHidden)).toBe(false);
  expect(await ui.getByRole('tab', { name: 'Letter' }).getAttribute('aria-selected')).toBe('true');
  expect(await whoTypes()).toContain('native');
});

test('the menu of a right click on a tab, and dragging it, give the keyboard back to its page', async ({
  desk,
}) => {
  const { application, ui } = desk;
  await using site = await startTestSite({ '/': '<title>Letter</title><textarea autofocus></textarea>' });
  const letter = await desk.visit(`${site.origin}/`, 'Letter');
  const isInLetter = () =>
    ui.evaluate(async () => (await window.orvanBrowser?.getWindowState?.())?.shellFocused === false);
  await letter.getByRole('textbox').click();
  await expect.poll(isInLetter).toBe(true);
  const tab = ui.getByRole('tab', { name: 'Letter' });
  for (const use of [
    async () => {
      await tab.click({ button: 'right' });
      await expect.poll(application.readDialog).toContain('New tab');
      await application.pressKey('Escape');
    },
    () => drag(ui, 'Letter', { x: 400, y: 20 }),
  ]) {
    await ui.evaluate(() => window.orvanBrowser?.focusShell?.());
    await expect.poll(isInLetter).toBe(false);
    await use();
    await expect.poll(isInLetter).toBe(true);
  }
});

test('an Escape that comes before the menu of the address box leaves the box to be written in', async ({
  desk,
}) => {
  const box = desk.ui.getByRole('combobox', { name: 'Address' });
  await box.focus();
  const keepsKeyboard = await box.evaluate((own) => {
    own.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }));
    own.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
    return document.activeElement === own;
  });
  expect(keepsKeyboard).toBe(true);
});

test('whoever writes the next address while a page is coming keeps the keyboard', async ({ desk }) => {
  const { ui } = desk;
  const asked = Promise.withResolvers<() => void>();
  await using site = await startTestSite({
    '/': '<title>First</title><p>Text</p>',
    '/late': (_, response) => asked.resolve(() => response.end('<title>Late</title><input autofocus>')),
  });
  const first = await desk.visit(`${site.origin}/`, 'First');
  await first.getByText('Text').click();
  const hasKeyboard = () =>
    ui.evaluate(async () => (await window.orvanBrowser?.getWindowState?.())?.shellFocused);
  await expect.poll(hasKeyboard).toBe(false);
  await ui.evaluate(() => window.orvanBrowser?.focusShell?.());
  await expect.poll(hasKeyboard).toBe(true);
  const box = ui.getByRole('combobox', { name: 'Address' });
  await box.fill(`${site.origin}/late`);
  await box.press('Enter');
  const answer = await asked.promise;
  await box.press('Control+L');
  await box.pressSequentially('next');
  answer();
  await ui.getByRole('tab', { name: 'Late' }).waitFor();
  await expect
    .poll(() => ui.evaluate(async () => (await window.orvanBrowser?.getSurfacePresentation?.())?.pending))
    .toBeNull();
  await box.pressSequentially(' page');
  expect(await box.inputValue()).toBe('next page');
  expect(await hasKeyboard()).toBe(true);
});

test('a tab that a link opens gets the keyboard, and not the question that was written beside the page', async ({
  desk,
}) => {
  const { ui } = desk;
  const asked = Promise.withResolvers<() => void>();
  await using site = await startTestSite({
    '/': '<title>Letter</title><a href="/late" target="_blank">Late</a>',
    '/late': (_, response) => asked.resolve(() => response.end('<title>Late</title><input autofocus>')),
  });
  const letter = await desk.visit(`${site.origin}/`, 'Letter');
  const hasKeyboard = () =>
    ui.evaluate(async () => (await window.orvanBrowser?.getWindowState?.())?.shellFocused);
  const question = ui.locator('#browser-assistant-command');
  /** A real hand is slow enough for the host to hear of each step before the next. */
  async function ask(words: string): Promise<void> {
    await openAsk(ui);
    await ui.evaluate(() => window.orvanBrowser?.focusShell?.());
    await expect.poll(hasKeyboard).toBe(true);
    await question.pressSequentially(words);
  }

  await ask('What');
  // Closed with the pointer, it leaves the keyboard to the page.
  await ui.locator('#browser-assistant-collapse').click();
  await expect.poll(hasKeyboard).toBe(false);

  await ask(' is');
  // The host's word comes later than the link. Under test every page takes itself for the one with the keyboard.
  await ui.evaluate(() => Object.assign(document, { hasFocus: () => false }));
  await letter.getByText('Late').click();
  const answer = await asked.promise;
  // Until the document is there the keys come here.
  await expect.poll(hasKeyboard).toBe(true);
  await ui.keyboard.type('Anna');
  await ui.keyboard.press('Tab');
  await ui.keyboard.type('secret');
  expect(await ui.evaluate(() => document.activeElement === document.body)).toBe(true);
  answer();
  await expect.poll(hasKeyboard).toBe(false);
});

test('the page stays on screen beside the suggestions of the address box, and hears the clicks there', async ({
  desk,
}) => {
  const { ui } = desk;
  await using site = await startTestSite({ '/': '<title>Letter</title>' });
  await desk.visit(`${site.origin}/`, 'Letter');
  await ui.getByRole('combobox', { name: 'Address' }).fill('half');
  await ui.locator('#browser-address-suggestions:popover-open:not(.is-pending)').waitFor();
  const surface = await ui.evaluate(() => window.orvanBrowser?.getSurfacePresentation?.());
  expect(surface).toMatchObject({ mode: 'native', suspended: false });

  // What follows in the tab is the rest of the address, and not for the page or the agent.
  for (const name of ['New tab', 'Letter']) await ui.getByRole('tab', { name }).click();
  await expect.poll(() => ui.evaluate(() => document.activeElement?.id)).toBe('browser-address');
  expect(await ui.getByRole('combobox', { name: 'Address' }).inputValue()).toBe('half');
});

test('Escape gives up what is typed in the address box, and answers no question under its suggestions', async ({
  desk,
}) => {
  const { ui } = desk;
  await using site = await startTestSite({ '/': '<title>Letter</title>' });
  const letter = await desk.visit(`${site.origin}/`, 'Letter');
  await letter.evaluate(() => navigator.geolocation.getCurrentPosition(() => {}));
  const question = ui.getByRole('dialog', { name: 'Location permission' });
  await question.waitFor();
  const address = ui.getByRole('combobox', { name: 'Address' });
  const suggestions = ui.locator('#browser-address-suggestions:popover-open');
  await address.fill('half');
  await suggestions.waitFor();
  await address.press('Escape');
  await expect.poll(() => suggestions.count()).toBe(0);
  await expect.poll(() => address.inputValue()).toContain(new URL(site.origin).host);
  expect(await question.isVisible()).toBe(true);
});

test('the find bar comes out of full screen, and gives the keyboard back to the draft that it was asked from', async ({
  desk,
}) => {
  const { ui } = desk;
  await using site = await startTestSite({
    '/': '<title>Show</title><button onclick="document.documentElement.requestFullscreen()">Fill</button>',
  });
  const show = await desk.visit(`${site.origin}/`, 'Show');
  const isFull = () => show.evaluate(() => document.fullscreenElement !== null);
  await show.getByRole('button').click();
  await expect.poll(isFull).toBe(true);
  await show.keyboard.press('Control+F');
  const bar = await desk.find('Find in page');
  await expect.poll(isFull).toBe(false);
  // A key that automation presses would take the keyboard back there.
  const closeBar = () => bar.locator('#close').evaluate((button: HTMLElement) => button.click());
  await closeBar();

  const whoTypes = () =>
    ui.evaluate(async () => (await window.orvanBrowser?.getWindowState?.())?.shellFocused);
  // A click by automation gives the keyboard back to the page, on a busy machine only after the next step.
  await ui.locator('#browser-ask-orvan').evaluate((button: HTMLElement) => button.click());
  const draft = ui.locator('#browser-assistant-command');
  await draft.waitFor();
  await ui.evaluate(() => window.orvanBrowser?.focusShell?.());
  await expect.poll(whoTypes).toBe(true);
  await draft.focus();
  // So does one that it lets go of, and the bar may be there by then.
  for (const key of ['Control', 'F']) await ui.keyboard.down(key);
  await expect.poll(whoTypes).toBe(false);
  // It may have the keyboard before it can be closed.
  await expect.poll(() => closeBar().then(whoTypes)).toBe(true);
});

test('a link opens where it is dropped among the tabs', async ({ desk }) => {
  const { ui } = desk;
  await using site = await startTestSite({ '/': '<title>First</title>', '/two': '<title>Dropped</title>' });
  await desk.visit(`${site.origin}/`, 'First');
  await ui.getByRole('tab', { name: 'First' }).evaluate((tab, url) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/uri-list', url);
    const { left: clientX, top: clientY } = tab.getBoundingClientRect();
    const about = { bubbles: true, cancelable: true, dataTransfer, clientX, clientY };
    if (tab.dispatchEvent(new DragEvent('dragover', about))) throw new Error('Nothing takes the link.');
    tab.dispatchEvent(new DragEvent('drop', about));
  }, `${site.origin}/two`);
  await expect.poll(() => ui.getByRole('tab').allInnerTexts()).toEqual(['New tab', 'Dropped', 'First']);
});

test('what is typed at once after the key for a new tab is its address, also over an open form or list', async ({
  desk,
}) => {
  const { ui } = desk;
  const form = ui.locator('dialog:modal');
  const tabList = ui.getByRole('dialog', { name: 'Tabs', exact: true });
  const typesInto = (key: string) =>
    ui.evaluate((pressed) => {
      const event = { key: pressed, ctrlKey: true, bubbles: true, cancelable: true };
      document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', event));
      return document.activeElement?.id;
    }, key);
  await ui.evaluate(
    () =>
      void window.OrvanRenderer.getFeature('feedbackDialog')?.open({ contentReport: true, response: 'Yes' }),
  );
  await form.waitFor();
  expect(await typesInto('t')).toBe('browser-address');
  expect(await form.count()).toBe(0);

  for (const key of ['t', 'l']) {
    await ui.keyboard.press('Control+Shift+A');
    await tabList.getByLabel('Search tabs').waitFor();
    expect(await typesInto(key)).toBe('browser-address');
    expect(await tabList.count()).toBe(0);
  }
});

test('an address that is entered before its new tab is there opens in that, also when the last tab shows it', async ({
  desk,
}) => {
  const { ui } = desk;
  await using site = await startTestSite({ '/': '<title>News</title>' });
  await desk.visit(`${site.origin}/`);
  const tabs = () => ui.getByRole('tab').allInnerTexts();
  await expect.poll(tabs).toEqual(['New tab', 'News']);
  await ui.evaluate((url) => {
    const press = (init: KeyboardEventInit) =>
      document.activeElement?.dispatchEvent(
        new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true }),
      );
    press({ key: 't', ctrlKey: true });
    document.execCommand('insertText', false, url);
    press({ key: 'Enter' });
  }, site.origin);
  await expect.poll(tabs).toEqual(['New tab', 'News', 'News']);
});

test('Home is enlarged by the keys and the wheel that enlarge a web page, each by itself, and has room for its text then', async ({
  desk,
}) => {
  const { ui } = desk;
  await using site = await startTestSite({ '/': '<title>Letter</title>' });
  const field = ui.locator('#start-command');
  const shownLarge = () =>
    field.evaluate((element: HTMLElement) => [
      Number(element.currentCSSZoom.toFixed(1)),
      element.closest('form')?.classList.contains('is-multiline'),
    ]);
  await field.fill('Where is the bread that I bought on Monday?');
  for (const _ of [1, 2]) await ui.keyboard.press('Control+=');
  await expect.poll(shownLarge).toEqual([1.2, false]);
  expect(await ui.evaluate(() => window.OrvanPreferenceStorage.getUiPreference('contentZoom'))).toBe('1.2');

  const letter = await desk.visit(`${site.origin}/`, 'Letter');
  expect(await letter.evaluate(() => devicePixelRatio)).toBe(1);
  await ui.locator('#browser-address').fill('half an addr');
  await ui.keyboard.press('Control+N');
  await expect.poll(() => ui.evaluate(() => document.activeElement?.id)).toBe('start-command');
  await expect.poll(() => ui.locator('#browser-address').inputValue()).toBe('orvanta://home');
  await ui.getByRole('button', { name: 'New tab in Work' }).click();
  await ui.locator('#browser-address:focus').waitFor();
  await ui.keyboard.press('Control+0');
  await expect.poll(shownLarge).toEqual([1, false]);

  // Left to the engine, the wheel would enlarge the whole window.
  const isHeldBack = ui.evaluate(
    () => new Promise((resolve) => addEventListener('wheel', (turn) => resolve(turn.defaultPrevented))),
  );
  await field.hover();
  await ui.keyboard.down('Control');
  await ui.mouse.wheel(0, -120);
  await ui.keyboard.up('Control');
  expect(await isHeldBack).toBe(true);
  await expect.poll(shownLarge).toEqual([1.1, false]);
});
