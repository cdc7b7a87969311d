import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';
import { readyHost } from '../../testing/ready-host.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

/** Home with a draft, and a card in it whose button has the keyboard. A press on it does `whenPressed`. */
async function openWithCard(whenPressed: string) {
  const page = await pages.open({ before: readyHost() });
  await page.locator('#start-command').fill('Draft');
  await page.evaluate(`{
    const card = document.createElement('section');
    card.className = 'ui-popover';
    card.innerHTML = '<button>Approve</button><input>';
    document.querySelector('.start-screen').append(card);
    const button = card.querySelector('button');
    button.addEventListener('click', () => { ${whenPressed} });
    button.focus();
  }`);
  return page;
}

test.each(['button.disabled = true', 'card.remove()', 'card.hidden = true', 'card.inert = true'])(
  'what is typed right after a press that ends in "%s" stands in the message field',
  async (whenPressed) => {
    const page = await openWithCard(whenPressed);
    await page.keyboard.press('Enter');
    await page.keyboard.type(' and more');
    expect(await page.inputValue('#start-command')).toBe('Draft and more');
  },
);

test.each([
  ['button', '<button></button>'],
  ['summary', '<details><summary>Steps</summary></details>'],
  ['pre', '<pre tabindex="0">A text that scrolls</pre>'],
  ['div', '<div role="region" tabindex="0">A table</div>'],
  ['body', ''],
])('letters typed on a %s stand in the message field, other keys do not', async (place, html) => {
  const page = await openWithCard('');
  await page.evaluate(`{
    const card = document.querySelector('.start-screen .ui-popover');
    card.innerHTML = '${html}';
    card.querySelector('${place}')?.focus();
  }`);
  if (place === 'body') {
    // Whatever was removed has given the keyboard to the field.
    await page.locator('#start-command:focus').waitFor();
    await page.evaluate('document.activeElement.blur()');
  }
  await page.keyboard.press('Control+b');
  await page.keyboard.press('ArrowDown');
  expect(await page.evaluate('document.activeElement.tagName')).toBe(place.toUpperCase());
  await page.keyboard.type('And more');
  expect(await page.inputValue('#start-command')).toBe('DraftAnd more');
});

test('a blank typed after a press with the mouse belongs to the text, one after Tab presses the button', async () => {
  const page = await openWithCard('button.dataset.pressed = Number(button.dataset.pressed ?? 0) + 1');
  const button = page.getByRole('button', { name: 'Approve' });
  await button.click();
  await page.keyboard.type(' and more');
  expect(await page.inputValue('#start-command')).toBe('Draft and more');
  expect(await button.getAttribute('data-pressed')).toBe('1');
  await page.locator('.start-screen .ui-popover input').focus();
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Space');
  expect(await button.getAttribute('data-pressed')).toBe('2');
});

test('after a press with the mouse, the next Enter counts in the message field', async () => {
  const page = await openWithCard('card.remove()');
  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(window, { heard });
    document
      .querySelector<HTMLTextAreaElement>('#start-command')
      ?.form?.addEventListener('keydown', ({ key }) => heard.push(key));
  });
  await page.getByRole('button', { name: 'Approve' }).click();
  await page.locator('#start-command:focus').waitFor();
  await page.keyboard.press('Enter');
  expect(await page.evaluate(() => Reflect.get(window, 'heard'))).toEqual(['Enter']);
});

test.each([
  ['another field', 'card.querySelector("input").focus(); button.remove()', 'INPUT'],
  ['a list that stays open', 'card.popover = "manual"; card.showPopover(); button.remove()', 'BODY'],
])('the keyboard is not taken from %s', async (_, whenPressed, focused) => {
  const page = await openWithCard(whenPressed);
  await page.keyboard.press('Enter');
  await page.keyboard.type('x');
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe(focused);
  expect(await page.inputValue('#start-command')).toBe('Draft');
});

test('the same holds in the page of the floating panel', async () => {
  const page = await pages.open();
  await pages.run(
    page,
    `import { createPageLifetime } from './bundle/core/page-lifetime.ts';
     import { keepKeyboard } from './controller/start/keep-keyboard.ts';
     window.float = () => {
       const { document: own } = window.open('about:blank');
       own.body.innerHTML = '<div data-island="browser-assistant-panel"><button>Discard</button>' +
         '<textarea id="browser-assistant-command"></textarea></div>';
       keepKeyboard(own, createPageLifetime(window));
       own.querySelector('button').addEventListener('click', ({ target }) => target.remove());
     };`,
  );
  const [floating] = await Promise.all([page.waitForEvent('popup'), page.evaluate('float()')]);
  await floating.click('button');
  await floating.keyboard.type('But');
  expect(await floating.inputValue('textarea')).toBe('But');
});
