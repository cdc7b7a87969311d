import { expect, test } from 'vitest';

import { referencedTaskPlanStepIds, resolveTaskPlanReferences } from './task-plan-references.ts';

const outputs = { a: { count: 3, name: null, items: [{ url: 'https://example.com' }] }, b: 'done' };

test.each([
  ['$steps.a.output', outputs.a],
  ['$steps.a.output.count', 3],
  ['Found $steps.a.output.count items', 'Found 3 items'],
  ['$steps.b.outputs, $steps.b.output.', 'dones, done.'],
  ['Data: $steps.a.output.items', 'Data: [{"url":"https://example.com"}]'],
  ['$steps.a.output.items.length of $completedOutputs.draft.title', '1 of $& it'],
  [
    { list: ['$steps.a.output.items[0].url', 1], '$steps.a.output': null },
    { list: ['https://example.com', 1], '$steps.a.output': null },
  ],
])('%j becomes %j', (given, expected) => {
  expect(resolveTaskPlanReferences(given, outputs, { draft: { title: '$& it' } })).toEqual(expected);
});

test('what was resolved is a copy', () => {
  expect(resolveTaskPlanReferences('$steps.a.output', outputs)).not.toBe(outputs.a);
});

test.each([
  ['$steps.c.output', 'Task output is unavailable.'],
  ['$steps.toString.output', 'Task output is unavailable.'],
  ['$steps.a.output.title', 'Task output field is unavailable.'],
  ['$steps.b.output.length', 'Task output field is unavailable.'],
  ['$steps.a.output.name', 'Task output value is unavailable.'],
  ['$steps.a.output.items[1]', 'Task output index is unavailable.'],
  ['$steps.a.output.items[x]', 'Invalid task output index.'],
  ['$steps.a.output.__proto__', 'Invalid task output reference.'],
])('%s fails: %s', (text, message) => {
  expect(() => resolveTaskPlanReferences(text, outputs)).toThrow(message);
});

test('names the steps in the order they appear', () => {
  const input = {
    text: '$steps.b.output and $steps.a.output',
    list: ['$steps.b.output.x', '$completedOutputs.c'],
  };
  expect(referencedTaskPlanStepIds(input)).toEqual(['b', 'a']);
});
