import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';

import type { FieldStateEntry } from '../targets/field-state.ts';
import { droppedTexts, losesOwnWords, markOwnWords, workOn } from './own-words.ts';
import type { Observation } from './run-state.ts';

const ORDER = 'Order a loaf, I am Mara Lind';

test.each([
  ['tries again', ORDER, false, { isRefused: true, isAsked: false }],
  ['adds to the task', 'and a plum cake', true, { isRefused: false, isAsked: true }],
  ['asks for something else', 'Clear the form', false, { isRefused: false, isAsked: false }],
])('what the person has corrected in a form, when they go on and %s', (_, words, addsToTask, expected) => {
  vi.useFakeTimers({ now: 1000 });
  const page = {} as Page;
  workOn(page, ORDER, false).ownInputs.push({ from: 1100, to: 1200, targets: ['name', 'town'] });
  vi.setSystemTime(2000);
  const work = workOn(page, words, addsToTask);
  vi.useRealTimers();

  const field = (target: string, value: string, writtenAt: number): FieldStateEntry => ({
    ...{ target, value, writtenAt, control: 'input', readOnly: false, disabled: false },
    ...{ checked: null, options: null, selected: null },
  });
  const fields = [field('name', 'Mara Lind Weber', 1500), field('town', 'Oslo', 1150)];
  const fieldState = markOwnWords(fields, work);
  const typing = (target: string, text: string) => {
    const run = { observation: { fieldState } as unknown as Observation, ownTexts: new Set<string>() };
    const isAsked = droppedTexts(run, { target, text }).some(({ mustAsk }) => mustAsk);
    return { isRefused: losesOwnWords(fieldState, { target, text }), isAsked };
  };
  expect(typing('name', 'Mara Lind')).toEqual(expected);
  // What the task has typed itself it may type anew, also in its next run.
  expect(typing('town', 'Bergen')).toEqual({ isRefused: false, isAsked: false });
});
