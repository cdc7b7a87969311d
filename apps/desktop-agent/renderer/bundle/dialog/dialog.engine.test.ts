import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';
import { readyHost } from '../../testing/ready-host.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

async function openHome(): Promise<Page> {
  const page = await pages.open({ before: readyHost() });
  await page.locator('#start-command').click();
  return page;
}

test('a dialog takes the focus, keeps it whatever Tab does, and gives it back', async () => {
  const page = await openHome();
  await page.evaluate(() => {
    const dialog = window.OrvanRenderer.getFeature('orvanDialog');
    dialog?.open({ title: 'Name it', inputLabel: 'Name', onCancel: () => dialog.close() });
  });
  const card = page.getByRole('dialog', { name: 'Name it' });
  await page.waitForFunction(() => document.activeElement?.matches('[data-dialog-input]'));
  for (const key of ['Tab', 'Tab', 'Tab', 'Tab', 'Shift+Tab', 'Shift+Tab']) {
    await page.keyboard.press(key);
    expect(await card.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  }
  await page.keyboard.press('Escape');
  expect(await card.isVisible()).toBe(false);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('start-command');
});

test('the second press of an Enter that answered a dialog doesn’t open it again', async () => {
  const page = await openHome();
  await page.evaluate(() => {
    const dialog = window.OrvanRenderer.getFeature('orvanDialog');
    const button = document.createElement('button');
    button.id = 'asker';
    button.onclick = () => dialog?.open({ title: 'Name it', inputLabel: 'Name', onConfirm: dialog.close });
    document.body.append(button);
    button.focus();
  });
  await page.keyboard.press('Enter');
  await page.locator('[data-dialog-input]:focus').fill('Money');
  await page.evaluate(() => {
    const state = { asked: 0 };
    Object.assign(window, { state });
    document.getElementById('asker')?.addEventListener('click', () => (state.asked += 1));
  });
  await Promise.all([page.keyboard.press('Enter'), page.keyboard.press('Enter')]);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('asker');
  expect(await page.evaluate(() => Reflect.get(window, 'state'))).toEqual({ asked: 0 });
});

test('no key that was meant for a page confirms a question that comes unasked', async () => {
  const page = await openHome();
  const answers = () => page.evaluate(() => Reflect.get(window, 'answers'));
  await page.evaluate(() => {
    const given: string[] = [];
    Object.assign(window, { answers: given });
    window.OrvanRenderer.getFeature('orvanDialog')?.open({
      title: 'Run it?',
      comesUnasked: true,
      onConfirm: () => given.push('yes'),
      onCancel: () => given.push('no'),
    });
  });
  await page.locator('.dialog-cancel:focus').waitFor();
  await page.keyboard.press('Space');
  expect(await answers()).toEqual([]);
  await page.locator('.dialog-card:not([aria-disabled])').waitFor();
  await page.keyboard.press('Space');
  expect(await answers()).toEqual(['no']);
});

test('a website is completed while it is typed, offered in a list, and never completed again on Backspace', async () => {
  const page = await openHome();
  await page.evaluate(() => {
    const rows = ['https://news.example/today', 'https://newer.example/'].map((url) => ({
      url,
      highConfidenceNavigation: true,
    }));
    const answers: string[] = [];
    Object.assign(window, { answers });
    window.OrvanRenderer.getFeature('orvanDialog')?.open({
      inputLabel: 'Website',
      inputSuggestionProvider: async () => rows,
      onConfirm: ({ value }) => answers.push(value),
    });
  });
  const input = page.getByLabel('Website', { exact: true });
  const isFilled = (value: string) =>
    page.waitForFunction(
      (text) => document.querySelector<HTMLInputElement>('#orvan-dialog-input')?.value === text,
      value,
    );
  await page.waitForFunction(() => document.activeElement?.matches('[data-dialog-input]'));
  await input.pressSequentially('new');
  await isFilled('news.example');
  await page.keyboard.press('Backspace');
  await page.getByRole('option').first().waitFor();
  expect(await input.inputValue()).toBe('new');
  await page.keyboard.press('Enter');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  expect(await page.evaluate(() => Reflect.get(window, 'answers'))).toEqual([
    'new',
    'https://newer.example/',
  ]);
});

test('what is selected across two answers is copied with its structure and nothing between them', async () => {
  const page = await openHome();
  await pages.run(
    page,
    `import { copyRichResponseSelection } from './bundle/dialog/rich-copy.ts';
     const list = document.createElement('div');
     list.id = 'copied';
     list.innerHTML = '<div class="message-markdown"><ul class="x"><li>one</li><li>two</li></ul></div>' +
       '<button>Copy</button><p data-message-copy-body>line 1\\nline 2</p>';
     list.addEventListener('copy', copyRichResponseSelection);
     document.body.append(list);`,
  );
  const copied = await page.evaluate(() => {
    const list = document.getElementById('copied')!;
    const start = list.querySelector('li')!.firstChild!;
    const end = list.querySelector('p')!.firstChild!;
    document.getSelection()?.setBaseAndExtent(start, 1, end, 6);
    const clipboardData = new DataTransfer();
    list.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }));
    return ['text/plain', 'text/html'].map((type) => clipboardData.getData(type));
  });
  expect(copied[0]?.split(/\n+/)).toEqual(['ne', 'two', 'line 1']);
  expect(copied[1]).toBe('<div><ul><li>ne</li><li>two</li></ul></div><div>line 1</div>');
});
