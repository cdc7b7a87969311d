/*
 * Plays a booking page whose own buttons stand in for its fields, and checks which choices are
 * there again after Back, a move to another window and a crash. The page's script changes fields
 * partly without any event, so a choice has to be noticed by the key press that led to it. One
 * server function builds the page anew for each request from variables that the test changes
 * between visits, which is how somebody else's change gets in.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import { crash, tabsOnOneEngine } from '../testing/open-test-tabs.ts';

const openTestTabs = tabsOnOneEngine();

/** Hides the field, and shows what it holds in a button of its own, which chooses what is next. Lists tell nobody of it. */
const REPLACE = `function replace(field, choices) {
  const button = document.createElement('button');
  button.type = 'button';
  const draw = () => (button.textContent = field.value);
  button.onclick = () => {
    field.value = choices[choices.indexOf(field.value) + 1];
    if (field.localName === 'input') field.dispatchEvent(new Event('change', { bubbles: true }));
    draw();
    // The page is busy when the next key comes.
    for (const end = Date.now() + 100; Date.now() < end; );
    // A dialog gets ready to be opened.
    document.forms[0].size.value = 'Large';
  };
  field.after(button);
  if (field.localName === 'input') field.type = 'hidden';
  else field.style.display = 'none';
  draw();
}`;

// The hall is a select, whose button sets the value without an event. The day, the seats and the
// meals are inputs, whose buttons send a change event.
test('what was chosen in something that a page shows in place of a field is there again, but not over what the site has since', async () => {
  let seats = 'One';
  const guests = ['Anna', 'Ben'];
  const halls = '<option>East<option>West';
  await using site = await startTestSite({
    '/booking': (_, response) =>
      response.end(`<!doctype html><title>Booking</title><script>${REPLACE}</script><form method="post" action="/next">
        <select name="hall">${halls}</select><script>replace(document.forms[0].hall, ['East', 'West'])</script>
        <input name="day" value="Monday"><input name="seats" value="${seats}">
        <p hidden><select name="size"><option>Small<option>Large</select></p>
        <ul>${guests.map((name, at) => `<li>${name} <input name="meal-${at}" value="Fish">`).join('')}</ul><input type="submit"></form><script>
        addEventListener('DOMContentLoaded', () => {
          replace(document.forms[0].day, ['Monday', 'Friday']);
          replace(document.forms[0].seats, ['One', 'Two']);
          for (const meal of document.querySelectorAll('li input')) replace(meal, ['Fish', 'Rice']);
        })</script>`),
  });
  await using stage = await openTestTabs();
  await stage.openWindow();
  const url = `${site.origin}/booking`;
  const tab = await stage.open(url);
  const { view } = tab;
  const shown = () =>
    view.evaluate(`[...document.querySelectorAll('button')].map((button) =>
      [button.textContent, button.previousElementSibling.value])`);
  // A button's text and the value of the field behind it must agree: "East" stands for the pair
  // East, East. A value put back without its button being redrawn would fail.
  const twice = (...texts: string[]) => texts.map((text) => [text, text]);
  expect(await shown()).toEqual(twice('East', 'Monday', 'One', 'Fish', 'Fish'));
  await view.focus();
  // Place 3 is the first guest's meal, which nobody touches, so it has to stay "Fish" while the
  // last one becomes "Rice".
  for (const place of [0, 1, 2, 4]) {
    await view.evaluate(`document.querySelectorAll('button')[${place}].focus()`);
    // Both keys are sent without waiting, so that Tab arrives while the click's handler still
    // keeps the page busy for 100 ms.
    await Promise.all(['Enter', 'Tab'].map((key) => view.press({ key })));
  }
  const chosen = twice('West', 'Friday', 'Two', 'Fish', 'Rice');
  await expect.poll(shown).toEqual(chosen);
  await expect.poll(stage.leftPages).toContain('Rice');

  const waysBack = [
    () => view.evaluate('history.back()'),
    () => stage.host.navigate({ id: tab.id, action: 'back' }),
  ];
  for (const goBack of waysBack) {
    await view.evaluate('document.querySelector("[type=submit]").focus()');
    await view.press({ key: 'Enter' });
    await stage.loaded(`${site.origin}/next`);
    await goBack();
    await stage.loaded(url);
    await expect.poll(shown).toEqual(chosen);
    await expect.poll(stage.leftPages).not.toContain('"awaited": true');
    // Nobody takes a tab elsewhere in the moment in which its page has come back.
    await sleep(1_500);
  }

  const other = await stage.openWindow();
  await stage.tabs.moveToWindow(tab, other);
  await stage.loaded(url);
  await expect.poll(shown).toEqual(chosen);
  await expect.poll(stage.leftPages).not.toContain('"awaited": true');

  // Somebody else has changed that one meanwhile.
  seats = 'None';
  // Ben now comes first and his field is called meal-0, yet "Rice" has to follow him: neither the
  // field's name nor its place may decide. The seats now begin with "None" instead of "One", so
  // "Two" must not be put over it.
  guests.reverse();
  await crash(stage, tab);
  await stage.tabs.reloadBrowserPage(tab);
  await stage.loaded(url);
  await expect.poll(shown).toEqual(twice('West', 'Friday', 'None', 'Rice', 'Fish'));
  // The page itself set the size to "Large", in a hidden field that the person never used, so it
  // doesn't count as a choice.
  expect(await view.evaluate('document.forms[0].size.value')).toBe('Small');
});
