import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';

import type { FieldState, FieldStateEntry } from '../targets/field-state.ts';
import { droppedTexts, losesOwnWords, markOwnWords, workOn } from './own-words.ts';
import type { Observation } from './run-state.ts';

const seen = (fieldState: FieldState) => ({ fieldState, snapshot: '' });

const ORDER = 'Order a loaf, I am Mara Lind';

test.each([
  ['tries again', ORDER, false, { isRefused: true, isWarned: false, isAsked: false }],
  ['adds to the task', 'and a plum cake', true, { isRefused: false, isWarned: true, isAsked: true }],
  ['asks for something else', 'Clear the form', false, { isRefused: false, isWarned: true, isAsked: false }],
])('what the person has corrected in a form, when they go on and %s', (_, words, addsToTask, expected) => {
  vi.useFakeTimers({ now: 1000 });
  const page = {} as Page;
  const targets = ['name', 'town', 'street', 'key', 'day', 'news'];
  workOn(page, ORDER, false).ownInputs.push({ from: 1100, to: 1200, targets });
  vi.setSystemTime(2000);
  const work = workOn(page, words, addsToTask);
  vi.useRealTimers();

  const field = (target: string, value: string, writtenAt: number, is = {}): FieldStateEntry => ({
    target,
    value,
    writtenAt,
    control: 'input',
    readOnly: false,
    disabled: false,
    checked: null,
    options: null,
    selected: null,
    ...is,
  });
  const fields = [
    field('name', 'Mara Lind Weber', 1500),
    field('town', 'Oslo', 1150),
    field('street', '', 1500),
    field('key', 'new-key', 1500, { secret: true }),
    field('day', 'fr', 1500, { control: 'select', selected: ['Friday'] }),
    field('news', 'on', 1500, { type: 'checkbox', checked: false }),
  ];
  const fieldState = markOwnWords(fields, work);
  const doing = (tool: string, args: object) => {
    const observation = { fieldState } as unknown as Observation;
    const dropped = droppedTexts({ observation, ownTexts: new Set(), work }, { tool, args });
    return {
      isRefused: losesOwnWords(seen(fieldState), { tool, args }),
      isWarned: dropped.length > 0,
      isAsked: dropped.some(({ mustAsk }) => mustAsk),
    };
  };
  const typing = (target: string, text: string) => doing('browser_type', { target, text });
  const fillIn = (target: string, value: string) =>
    doing('browser_fill_form', { fields: [{ target, value }] });
  expect([
    typing('name', 'Mara Lind'),
    typing('street', 'High Street 1'),
    typing('key', 'old-key'),
    doing('browser_select_option', { target: 'day', values: ['Monday'] }),
    doing('browser_click', { target: 'news' }),
    fillIn('news', 'true'),
  ]).toEqual(Array(6).fill(expected));
  const harmless = { isRefused: false, isWarned: false, isAsked: false };
  // Nothing is lost by what stands there already.
  const same = [fillIn('day', 'Friday'), fillIn('news', 'false'), typing('key', 'new-key')];
  expect(same).toEqual(Array(3).fill(harmless));
  // What the task has typed itself it may type anew, also in its next run.
  expect(typing('town', 'Bergen')).toEqual(harmless);
});

test('what the person writes while their request is still planned stays theirs', () => {
  const page = {} as Page;
  const work = workOn(page, ORDER, false, 1000);
  const field = { target: 'name', value: 'Mara', control: 'input', readOnly: false, disabled: false };
  const written = (writtenAt: number) =>
    markOwnWords([{ ...field, writtenAt, checked: null, options: null, selected: null }], work);
  const change = { tool: 'browser_type', args: { target: 'name', text: 'Lind' } };
  expect([losesOwnWords(seen(written(900)), change), losesOwnWords(seen(written(1500)), change)]).toEqual([
    false,
    true,
  ]);
});

test.each([
  ['Packets', '5', '3', false],
  ['Packets', '5', '30', true],
  ['Note', 'Leave it at the door', 'Ring twice', true],
])(
  'whether %s, corrected to "%s", becomes "%s" only when the person agrees: %s',
  (target, value, text, expected) => {
    const page = {} as Page;
    workOn(page, 'Order 9 packets', false, 1000).ownInputs.push({ from: 1100, to: 1200, targets: [target] });
    const work = workOn(page, 'Yes, but only 3 packets, and add to the note: ring twice', true, 2000);
    const field = { target, value, writtenAt: 1500, control: 'input', readOnly: false, disabled: false };
    const fieldState = markOwnWords([{ ...field, checked: null, options: null, selected: null }], work);
    const run = { observation: { fieldState } as unknown as Observation, ownTexts: new Set<string>(), work };
    const change = { tool: 'browser_type', args: { target, text } };
    expect(droppedTexts(run, change).some(({ mustAsk }) => mustAsk)).toBe(expected);
  },
);

test('what the person has added stays theirs when the task writes in the field, until it is gone', () => {
  const work = workOn({} as Page, ORDER, false, 1000);
  const field = { target: 'note', control: 'input', readOnly: false, disabled: false };
  const isTheirs = (value: string, writtenAt?: number) => {
    const reading = { ...field, value, writtenAt, checked: null, options: null, selected: null };
    return losesOwnWords(seen(markOwnWords([reading], work)), {
      tool: 'browser_type',
      args: { target: 'note', text: 'At 8' },
    });
  };
  expect(isTheirs('At 9. Bring cake', 1500)).toBe(true);
  work.ownInputs.push({ from: 1600, to: 1700, targets: ['note'] });
  expect(isTheirs('At 7. Bring cake', 1650)).toBe(true);
  // A chat has taken them from its field.
  expect(isTheirs('')).toBe(false);
  expect(isTheirs('At 7', 1650)).toBe(false);
});

test('a text may change around what the person has added, also in an editor that does not tell of it', () => {
  const work = workOn({} as Page, ORDER, false, 1000);
  const field = { target: 'note', control: 'contenteditable', readOnly: false, disabled: false };
  const loses = (value: string, writtenAt: number, text: string) => {
    const reading = { ...field, value, writtenAt, checked: null, options: null, selected: null };
    return losesOwnWords(seen(markOwnWords([reading], work)), {
      tool: 'browser_type',
      args: { target: 'note', text },
    });
  };
  expect([
    loses('On Monday. Eva', 0, 'On Friday'),
    loses('On Monday. Eva and', 1500, 'On Friday. Eva'),
    loses('On Monday. Eva and Tom', 1600, 'On Friday. Eva and'),
    loses('On Monday. Eva and Tom', 1600, 'On Friday. Eva and Tom'),
    loses('On Friday. Eva and Tom', 1600, 'On Sunday. Eva and Tom'),
    loses('On Friday. Eva and Tom', 1600, 'On Sunday. Eva'),
    loses('On Friday. Eva, Lea and Tom', 1700, 'On Sunday. Eva and Tom'),
    // Whoever changes a word wants it there, and not just anywhere.
    loses('On Sunday. Eva, Lea and Tom', 1800, 'On Friday. Eva, Lea and Tom. Not on Sunday.'),
  ]).toEqual([false, true, true, false, false, true, true, true]);
});
