/*
 * Runs whole form plans through `bindBrowserFormPlan` against real pages whose scripts stand in
 * for a live form. Each test opens its own tab, binds a plan by accessible name and either
 * executes it or expects the binding to be refused. One fixture form serves most of them; the
 * early-ending cases vary its options, its script or the run limits. The tabs come from one shared
 * `tabs` object that is opened before the first test and closed after the last.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';

import { DRAWN_LIST } from '../evidence/action-error.ts';
import { keepingPlace } from '../task/own-words.ts';
import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { bindBrowserFormPlan } from './bind-form-plan.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
// Optional, because `tabs` is still undefined when opening it has failed.
afterAll(() => tabs?.close());

/**
 * Stands in the City list and also in a second, always visible listbox that City does not name. A
 * search of the whole frame therefore finds two once the list is open, and only the widget's own
 * counts.
 */
const OSLO = '<li role="option">Oslo</li>';

/**
 * The script reaches elements through their ids as globals, and a case's own `script` runs last,
 * so it can override or extend these handlers. City's list opens on click and closes on Escape or
 * on a choice.
 */
const form = ({ options = OSLO, script = '' } = {}) => `<form>
  <p><input aria-label="Name" id="who"></p><p><input aria-label="Kept" value="same"></p>
  <p><select aria-label="Size" id="size"><option value="s">Small<option value="m">Medium</select></p>
  <p><input aria-label="City" id="city" role="combobox" aria-controls="list" aria-expanded="false"></p>
  <ul id="list" role="listbox" hidden>${options}</ul><ul role="listbox">${OSLO}</ul>
  <p><input aria-label="Card" autocomplete="billing cc-number"><input type="checkbox" aria-label="Agree"></p>
  </form><script>
    const expand = (open) => { list.hidden = !open; city.ariaExpanded = open; };
    city.onclick = () => expand(true);
    city.onkeydown = ({ key }) => key === 'Escape' && expand(false);
    list.onclick = ({ target }) => { city.value = target.textContent; expand(false); };
    ${script}
  </script>`;

const CITY = { kind: 'picker', value: 'Oslo', query: 'Os', option: { role: 'option', name: 'Oslo' } };
const PLAN = {
  Name: { kind: 'fill', value: 'Ada' },
  Kept: { kind: 'fill', value: 'same' },
  Size: { kind: 'select', value: 'm' },
  City: CITY,
};
/**
 * Nine leaves room to spare: the full plan needs five inputs.
 */
const RUN = { assertSafe: async () => {}, maxInputs: 9 };

async function openForm(content: string) {
  const tab = await tabs.open(content);
  const { ref } = await tab.look();
  const bind = (plan: Record<string, object>) =>
    bindBrowserFormPlan(tab.page, {
      fields: Object.entries(plan).map(([name, field]) => ({ target: ref(name), ...field })),
    });
  // The spread also carries the disposer that `await using` needs, which works only while that is
  // an own property of the tab.
  return { ...tab, bind };
}

test('a plan fills, selects and picks in a frame of another site, and leaves alone what is right already', async () => {
  await using tab = await openForm(
    `<iframe height="500" src="${tabs.serve(form(), tabs.site.otherOrigin)}"></iframe>`,
  );
  const binding = await tab.bind(PLAN);
  expect(await binding.matches()).toBe(true);
  // Five inputs: one fills Name, one selects Size, and City takes three (open, type the query,
  // click the option). Kept already holds its value, so it is verified without any.
  const result = await binding.execute(RUN);
  expect(result).toMatchObject({ complete: true, inputs: 5, verified: { length: 4 } });
  expect(await tab.page.frames()[1]!.evaluate('[who.value, size.value, city.value]')).toEqual([
    'Ada',
    'm',
    'Oslo',
  ]);
  expect(await binding.matches()).toBe(false);
  await binding.dispose();
});

test('whoever writes in a field that a plan sets goes on where they were', async () => {
  await using tab = await openForm(
    '<form><textarea aria-label="Letter">Dear Tomm\nsee you.</textarea></form>',
  );
  const letter = tab.page.getByLabel('Letter');
  await tab.person.click(letter);
  // Control+Home and then End leave the caret after "Dear Tomm", at offset 9.
  await tab.view.press({ key: 'Home', control: true });
  await tab.view.press({ key: 'End' });
  const binding = await tab.bind({ Letter: { kind: 'fill', value: 'Dear Tom\nsee you.\nAda' } });
  expect(await keepingPlace(tab.page, () => binding.execute(RUN))).toMatchObject({ complete: true });
  // The new first line is one character shorter, so offset 9 would now lie on the second line. The
  // comma must land after "Dear Tom", at offset 8.
  await tab.person.type(',');
  expect(await letter.inputValue()).toBe('Dear Tom,\nsee you.\nAda');
  await binding.dispose();
});

test('what a plan may not set is not bound', async () => {
  await using tab = await openForm(form());
  // Card shares its paragraph with the checkbox and names no pop-up, so as a picker its options
  // could not be told from its neighbour's. The last two break the plan's shape: a query on a
  // fill, and an option with both `role` and `match`.
  const refused: [Record<string, object>, string][] = [
    [{ Card: PLAN.Name }, 'Unsupported editable control.'],
    [{ Agree: PLAN.Name }, 'Unsupported editable control.'],
    [{ Name: PLAN.Size }, 'Unsupported editable control.'],
    [{ Card: CITY }, 'The picker has no isolated or explicitly related widget.'],
    [{ Name: { ...PLAN.Name, query: 'A' } }, 'Invalid structured field plan.'],
    [{ City: { ...CITY, option: { ...CITY.option, match: 'text' } } }, 'Invalid structured field plan.'],
  ];
  for (const [plan, message] of refused) await expect(tab.bind(plan)).rejects.toThrow(message);
});

test.each([
  [{}, { maxInputs: 0 }, 'Field plan action budget exhausted.', 0],
  [{}, { assertSafe: () => Promise.reject(new Error('Protected.')) }, 'Protected.', 0],
  [{ script: 'who.oninput = () => size.disabled = true' }, {}, 'An unexecuted field changed.', 1],
  [{ script: 'who.oninput = () => who.value = "Eve"' }, {}, 'The requested field value was not verified.', 1],
  [
    { script: 'size.onchange = () => alert("Sure?")' },
    {},
    'The field document or interaction context changed.',
    2,
  ],
  [{ script: 'size.style = "position: absolute; width: 1px"; size.after(new Image())' }, {}, DRAWN_LIST, 2],
  [{ options: OSLO + OSLO }, {}, 'The requested option is ambiguous within its widget.', 4],
  [
    { options: '<li role="option">Oslo S</li>' },
    {},
    'The requested exact option is unavailable in its widget.',
    4,
  ],
  [{ options: '<button role="option">Oslo</button>' }, {}, 'An option cannot submit or navigate.', 4],
  [{ script: 'size.onchange = () => who.value = ""' }, {}, 'A previously verified field changed.', 5],
])('with %j a plan ends early', async (page, run, reason, inputs) => {
  await using tab = await openForm(form(page));
  const result = await (await tab.bind(PLAN)).execute({ ...RUN, ...run });
  // `inputs` shows how far the plan came: 1 after Name, 2 after Size, 4 once City is open and
  // queried, 5 after the option click. An input counts as soon as it is attempted, even if it then
  // fails. Above 2 the list has been open, so it must be hidden again, through Escape or the
  // choice itself.
  expect(result).toMatchObject({ complete: false, reason, inputs });
  // A page that shows a dialog tells nothing.
  if (inputs > 2) expect(await tab.page.evaluate('list.hidden')).toBe(true);
});
