import { expect, test } from 'vitest';

import { normalizeRuntimeFailure, runtimeFailure } from './record.ts';

const origin = 'uncaughtException';
const framesOf = (stack: string) => runtimeFailure({ stack }, origin, '/opt/app')?.frames;

test('of a stack only the places in our own code remain', () => {
  const stack = [
    'TypeError: /opt/app/shared/told.ts:1:1',
    '    at read (/opt/app/apps/desktop-agent/src/turns/core.ts:12:7)',
    '    at async Promise.all (index 0)',
    '    at node:internal/process/task_queues:105:5',
    '    at Object.<anonymous> (file:///opt/app/node_modules/ws/lib/socket.js:3:4)',
    '    at async file:///opt/app/shared/plans/plan%20b.ts:1:1',
    '    at async file:///opt/app/shared/plans/plan.ts:9:2',
    '    at /opt/app/../private/shared/a.ts:5:5',
  ].join('\n');
  expect(framesOf(stack)).toEqual([
    { file: 'apps/desktop-agent/src/turns/core.ts', line: 12, column: 7 },
    { file: 'shared/plans/plan.ts', line: 9, column: 2 },
  ]);
});

test('a long stack is cut', () => {
  const line = '\n    at run (/opt/app/shared/run.ts:1:1)';
  expect(framesOf(`Error${line.repeat(40)}`)).toHaveLength(8);
  expect(framesOf(`Error${'\n    at other (/elsewhere.ts:1:1)'.repeat(32)}${line}`)).toEqual([]);
});

test.each([
  ['a place outside', { file: 'apps/desktop-agent/renderer/a.ts' }],
  ['a way out', { file: 'shared/../../secret.ts' }],
  ['an empty segment', { file: 'shared//a.ts' }],
  ['another kind of file', { file: 'shared/a.json' }],
  ['a name that is too long', { file: `shared/${'a'.repeat(240)}.ts` }],
  ['a text for a number', { line: '1' }],
  ['a line that cannot be', { line: 0 }],
  ['a column that cannot be', { column: 10_000_001 }],
])('a record from elsewhere loses %s', (_, change) => {
  const frame = { file: 'shared/a.ts', line: 1, column: 1, text: 'private' };
  const frames = [{ ...frame, ...change }, frame];
  expect(normalizeRuntimeFailure({ origin, type: 'MyError', code: 'SECRET', frames })).toEqual({
    origin,
    type: 'Error',
    code: null,
    frames: [{ file: 'shared/a.ts', line: 1, column: 1 }],
  });
});

test.each([null, undefined, 'text', {}, { origin: 'other' }])('%j is no record', (value) => {
  expect(normalizeRuntimeFailure(value)).toBeNull();
});
