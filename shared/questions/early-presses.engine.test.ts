/*
 * Runs the two guards against stray presses in a real browser, on a page clock that stands still
 * unless a test moves it. The tests open a fresh page, put the question up, alternate pauses with
 * presses or keys, and read `answers`, a counter in the page that goes up with what gets through.
 * It is not reset within a test, so later expectations include earlier answers.
 */
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';

import { sharedBrowser } from '#shell/testing/shared-browser.ts';
import { ignoreEarlyPresses } from './early-presses.in-page.ts';
import { ignoreRepeatedPresses } from './repeated-presses.in-page.ts';

/** A page whose time goes on only when the test says so, and `ask()`, which puts a question at its corner. */
async function open(): Promise<Page> {
  const context = await (await sharedBrowser()).newContext();
  onTestFinished(() => context.close());
  const page = await context.newPage();
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1_000);
  await page.setContent(`<div id="question" hidden style="position: fixed; left: 20px; top: 20px">
    <button style="width: 90px; height: 90px">Allow</button><input></div>`);
  // The guard goes in as its source text, so it can use nothing from its module or from this test.
  // `question` is a global of the page by its id.
  await page.evaluate(`{
    window.answers = 0;
    question.firstElementChild.onclick = () => answers++;
    window.ask = (readingMs, interrupts) => {
      question.hidden = false;
      (${ignoreEarlyPresses})(question, readingMs, interrupts);
    };
  }`);
  return page;
}

const answers = (page: Page) => page.evaluate('answers');
/**
 * The point lies in the 90 pixel button at left 20 and at left 30 alike, so a move by 10 pixels
 * keeps the button under the pointer.
 */
const press = (page: Page) => page.mouse.click(60, 60);

test('presses in a row answer nothing that appears under them or moves there; one that is meant does', async () => {
  const page = await open();
  await page.evaluate('ask()');
  // The last of these presses comes 2,250 ms after the question, so age alone doesn't make it
  // answerable: a press 550 ms after another still belongs to the row.
  for (const pause of [200, 200, 200, 550, 550, 550]) {
    await page.clock.runFor(pause);
    await press(page);
  }
  expect(await answers(page)).toBe(0);
  await page.clock.runFor(1_100);
  await press(page);
  expect(await answers(page)).toBe(1);

  await page.evaluate('question.style.left = "30px"');
  await press(page);
  expect(await answers(page)).toBe(1);
  await page.clock.runFor(1_100);
  await press(page);
  expect(await answers(page)).toBe(2);
});

test('what has to be read first takes no press before that, however still it stands', async () => {
  const page = await open();
  await page.evaluate('ask(1000)');
  for (const [pause, count] of [
    [900, 0],
    [1_100, 1],
  ] as const) {
    await page.clock.runFor(pause);
    await press(page);
    expect(await answers(page)).toBe(count);
  }
});

test('a key that was held before does not answer it, and text for its field is taken at once', async () => {
  const page = await open();
  await page.keyboard.down('Enter');
  await page.evaluate('ask(); question.firstElementChild.focus()');
  await page.clock.runFor(600);
  // Without an `up` in between, this is the repeat of a held key and no new press.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  expect(await answers(page)).toBe(0);
  await page.keyboard.press('Enter');
  expect(await answers(page)).toBe(1);

  await page.evaluate('question.lastElementChild.focus(); question.style.left = "30px"');
  await page.keyboard.type('Ada');
  expect(await page.locator('input').inputValue()).toBe('Ada');
});

test('a name and a password go into their fields, also in a shadow root', async () => {
  const page = await open();
  // The guarded element is inside the shadow root, and the listener on the root counts an Enter
  // that gets past it. The clock isn't moved in this test, so the texts must be taken without any
  // wait.
  await page.evaluate(`{
    const root = question.attachShadow({ mode: 'open' });
    root.innerHTML = '<div><input autofocus><input></div>';
    question.hidden = false;
    (${ignoreEarlyPresses})(root.firstElementChild);
    root.querySelector('input').focus();
    root.onkeydown = ({ key }) => answers += key === 'Enter';
  }`);
  await page.keyboard.type('anna');
  await page.keyboard.press('Tab');
  await page.keyboard.type('open sesame');
  const texts = await page
    .locator('#question div input')
    .evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value));
  expect(texts).toEqual(['anna', 'open sesame']);
  // It may end what the person was writing when the question came.
  await page.keyboard.press('Enter');
  expect(await answers(page)).toBe(0);
});

test('the spaces of a sentence that is typed on answer nothing', async () => {
  const page = await open();
  await page.evaluate('ask(); question.firstElementChild.focus()');
  await page.clock.runFor(1_100);
  // A space presses the focused button, so both spaces would be answers if they were let through.
  await page.keyboard.type('and on ');
  expect(await answers(page)).toBe(0);
  await page.clock.runFor(1_100);
  await page.keyboard.press(' ');
  expect(await answers(page)).toBe(1);
});

test.each(['Shift', 'Backspace', 'Dead', 'Tab'])(
  'whoever types on after a pause, beginning with %s, answers nothing with the next space',
  async (first) => {
    const page = await open();
    // The field gives way to a second button that counts too, so that a space is noticed even if
    // Tab moves the focus on.
    await page.evaluate(`{
      const [button, field] = question.children;
      const other = document.createElement('button');
      other.onclick = button.onclick;
      field.replaceWith(other);
      ask();
      button.focus();
    }`);
    await page.clock.runFor(1_100);
    const cdp = await page.context().newCDPSession(page);
    await cdp.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: first, code: first });
    await page.keyboard.type('Roses ');
    expect(await answers(page)).toBe(0);
  },
);

test('in a pause of writing no space answers it before another key or click does something there', async () => {
  const page = await open();
  await page.evaluate('ask(0, true); question.firstElementChild.focus()');
  // The same pause is enough for a space in the test of the sentence that is typed on; with
  // `interrupts` it isn't.
  for (let spaces = 0; spaces < 2; spaces += 1) {
    await page.clock.runFor(1_100);
    await page.keyboard.press(' ');
  }
  expect(await answers(page)).toBe(0);
  await page.clock.runFor(1_100);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press(' ');
  expect(await answers(page)).toBe(1);
});

test('the rest of a text that it interrupts answers nothing from a field of its own', async () => {
  const page = await open();
  // Here the window counts, since Enter in the field clicks no button. An Enter whose default was
  // prevented is left out.
  await page.evaluate(`{
    onkeydown = ({ key, defaultPrevented }) => answers += key === 'Enter' && !defaultPrevented;
    ask(0, true);
    question.lastElementChild.focus();
  }`);
  for (const key of ['t', 'h', 'e', ' ', 'e', 'n', 'd', 'Enter']) {
    await page.clock.runFor(150);
    await page.keyboard.press(key);
  }
  expect(await answers(page)).toBe(0);
  await page.clock.runFor(1_100);
  await page.keyboard.press('Enter');
  expect(await answers(page)).toBe(1);
});

test('Escape, pressed again and again, reaches it as soon as it takes keys', async () => {
  const page = await open();
  await page.evaluate(`{
    onkeydown = ({ key }) => answers += key === 'Escape';
    ask();
    question.firstElementChild.focus();
  }`);
  await page.clock.runFor(200);
  // The three come 450 ms apart, after a letter, and exactly one is counted: repeating Escape
  // doesn't put it off for good.
  for (const key of ['a', 'Escape', 'Escape', 'Escape']) {
    await page.keyboard.press(key);
    await page.clock.runFor(450);
  }
  expect(await answers(page)).toBe(1);
});

test('a double press answers one question, also when another moves under the pointer in between', async () => {
  const page = await open();
  await page.evaluate(`{
    question.hidden = false;
    question.style.left = '400px';
    (${ignoreRepeatedPresses})(question);
  }`);
  // The question is still at left 400, so this press misses it and only begins the row.
  await press(page);
  await page.evaluate('question.style.left = "20px"');
  // The second press is refused 900 ms after the one before, though 1,150 ms after the first.
  for (const pause of [250, 900]) {
    await page.clock.runFor(pause);
    await press(page);
  }
  expect(await answers(page)).toBe(0);
  await page.evaluate('question.firstElementChild.focus()');
  // The key answers at once, without a pause after the refused press.
  await page.keyboard.press('Enter');
  expect(await answers(page)).toBe(1);
  await page.clock.runFor(1_000);
  await press(page);
  // Both count, though no time passes between them: 1 + 2 = 3.
  await press(page);
  expect(await answers(page)).toBe(3);
});
