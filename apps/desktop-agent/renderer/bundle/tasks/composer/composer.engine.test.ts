import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../../testing/pages-in-browser.ts';
import { readyHost } from '../../../testing/ready-host.ts';

const policy = { count: 4, totalBytes: 1_000, textChars: 100 };
const settings = { ok: true, policy, expiresAt: Date.now() + 3_600_000 };

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

async function openHome(): Promise<Page> {
  const page = await pages.open({ before: readyHost({ '/api/config/chat-attachments': settings }) });
  await page.locator('#start-command').waitFor();
  return page;
}

const drop = (page: Page, name: string, text: string, type = '') =>
  page.evaluate(
    ([content, file, kind]) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([content], file, { type: kind }));
      const event = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
      document.querySelector('.start-headline')?.dispatchEvent(event);
    },
    [text, name, type] as const,
  );

test('files dropped beside the composer are attached to the message, with the type of their name', async () => {
  const page = await openHome();
  await drop(page, 'prices.csv', 'a,b', 'application/vnd.ms-excel');
  await page.locator('#start-chat-attachments').getByText('CSV · 3 B').waitFor();
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('start-command');
  const sent = await page.evaluate(() => window.OrvanRenderer.getFeature('chatAttachments')?.resolve());
  expect(sent?.[0]?.dataUrl).toBe('data:text/csv;base64,YSxi');

  await page.getByRole('button', { name: 'Remove prices.csv' }).click();
  expect(await page.locator('#start-chat-attachments').isVisible()).toBe(false);
});

test('a picture pasted into the message is attached; copied text with a picture of it stays text', async () => {
  const page = await openHome();
  await page.locator('#start-command').focus();
  const paste = (text: string) =>
    page.evaluate((content) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File(['pixels'], 'image.png', { type: 'image/png' }));
      if (content) clipboardData.setData('text/plain', content);
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      return document.querySelector('#start-command')?.dispatchEvent(event);
    }, text);
  expect(await paste('Total 42')).toBe(true);
  expect(await paste('')).toBe(false);
  await page.locator('#start-chat-attachments').getByText('PNG · 6 B').waitFor();
  expect(await page.getByRole('button', { name: 'Remove image.png' }).count()).toBe(1);
});

test('a file that is refused is named, and the message goes with the others', async () => {
  const page = await openHome();
  const resolve = () => page.evaluate(() => window.OrvanRenderer.getFeature('chatAttachments')?.resolve());
  await drop(page, 'notes.txt', 'kept');
  await drop(page, 'photos.zip', 'refused');
  await page.locator('#start-chat-attachments').getByText('“photos.zip” isn’t a supported file.').waitFor();
  // Who sends at once may not have seen it yet.
  await expect.poll(async () => (await resolve())?.map(({ filename }) => filename)).toEqual(['notes.txt']);
  await page.locator('#start-chat-attachments').getByRole('button', { name: 'Dismiss' }).click();
  // The keyboard goes on with the next frame.
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('start-command');
});

test('a text that no longer fits beside the buttons gets the whole width and grows to its limit', async () => {
  const page = await openHome();
  const height = async (text: string) => {
    await page.locator('#start-command').fill(text);
    return page.locator('#start-command').evaluate((field: HTMLElement) => field.offsetHeight);
  };
  const isMultiline = () =>
    page.evaluate(() => document.querySelector('#start-command-form')?.classList.contains('is-multiline'));

  const oneLine = await height('Short');
  expect(await isMultiline()).toBe(false);
  const sentence = 'This sentence is too long to stand beside four buttons. ';
  expect(await height(sentence.repeat(2))).toBeGreaterThan(oneLine);
  expect(await isMultiline()).toBe(true);
  expect(await height(sentence.repeat(60))).toBe(168);
  expect(await height('Short again')).toBe(oneLine);
  expect(await height('a\nb')).toBeGreaterThan(oneLine);

  expect(await height(`${sentence}And so on.`)).toBe(oneLine);
  await page.setViewportSize({ width: 610, height: 700 });
  await expect.poll(isMultiline).toBe(true);
  await page.setViewportSize({ width: 1280, height: 700 });
  await expect.poll(isMultiline).toBe(false);
});

test('undo takes back what was typed at once, nothing of an earlier text and nothing elsewhere', async () => {
  const page = await openHome();
  const field = page.locator('#start-command');
  const show = (value: string) =>
    page.evaluate(
      (text) => window.OrvanRenderer.surfaceState('taskStarter').patch('start-command', { value: text }),
      value,
    );
  await page.evaluate(() => document.body.append(document.createElement('input')));
  const other = page.locator('body > input');
  await other.press('x');
  await field.press('a');
  await page.keyboard.type(' question');
  await page.keyboard.press('Control+z');
  expect(await field.inputValue()).toBe('');

  await page.keyboard.type('my words');
  await page.keyboard.press('Control+a');
  await page.keyboard.insertText('better words');
  // As when another tab is looked at in between.
  await show('');
  await show('better words');
  await page.keyboard.press('Control+z');
  expect(await field.inputValue()).toBe('better words');
  await page.keyboard.type(' still');
  expect([await field.inputValue(), await other.inputValue()]).toEqual(['better words still', 'x']);
});

test('a field that gets another text while it is hidden for a moment goes on taking what is typed', async () => {
  const page = await openHome();
  const field = page.locator('#start-command');
  await field.fill('For the last task');
  await field.evaluate((element) => {
    const screen = element.closest<HTMLElement>('.start-screen');
    if (!screen) throw new Error('There is no start screen.');
    screen.style.display = 'none';
    window.OrvanRenderer.surfaceState('taskStarter').patch('start-command', { value: '' });
    void screen.offsetHeight;
    screen.style.display = '';
  });
  await page.keyboard.type('Next');
  expect(await field.inputValue()).toBe('Next');
});

test('the add menu is walked by keyboard, gives the focus back to its button and is gone with it', async () => {
  const page = await openHome();
  await page.evaluate(() => {
    const menu = window.OrvanRenderer.getFeature('composerAddMenu');
    const chosen: string[] = [];
    Object.assign(window, { chosen });
    menu?.configure({ onAttach: () => {}, onPrivate: (composer) => chosen.push(composer?.id ?? '') });
    window.OrvanRenderer.getFeature('taskStarter')?.configure({
      onAdd: (button) => menu?.toggle(button, document.getElementById('start-command')),
    });
  });
  const add = page.locator('#start-attachment-add');
  const menu = page.getByRole('menu', { name: 'Add to prompt' });
  const focused = () => page.evaluate(() => document.activeElement?.textContent);

  await add.click();
  expect(await add.getAttribute('aria-expanded')).toBe('true');
  expect(await focused()).toContain('Attach files');
  const below = (await menu.boundingBox())!;
  expect(below.y + below.height).toBeLessThan((await page.locator('#start-command-form').boundingBox())!.y);

  await page.keyboard.press('Escape');
  expect([await menu.isVisible(), await page.evaluate(() => document.activeElement?.id)]).toEqual([
    false,
    'start-attachment-add',
  ]);
  await add.click();
  await add.click();
  expect(await menu.isVisible()).toBe(false);
  await add.click();
  await page.keyboard.press('ArrowUp');
  expect(await focused()).toContain('Private task');
  await page.keyboard.press('Enter');
  expect(await page.evaluate(() => Reflect.get(window, 'chosen'))).toEqual(['start-command']);
  await add.click();
  await page.locator('.start-headline').click();
  expect(await menu.isVisible()).toBe(false);
  await add.click();
  await page.keyboard.press('Tab');
  expect([await menu.isVisible(), await page.evaluate(() => document.activeElement?.id)]).toEqual([
    false,
    'start-voice',
  ]);
  await add.click();
  // As when another tab is shown.
  await page.locator('.start-screen').evaluate((screen) => screen.setAttribute('style', 'display: none'));
  await menu.waitFor({ state: 'hidden' });
});
