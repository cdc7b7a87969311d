import { expect, test } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import type { FieldStateEntry } from '../targets/field-state.ts';
import { browserActionError } from './action-error.ts';
import { runBrowserCalculation } from './calculation.ts';
import { createBrowserCollectedResults } from './collected-results.ts';
import { completionEvidenceRequest } from './completion-request.ts';
import { browserProcedureObservation } from './control-inventory.ts';
import { createBrowserObservationHistory } from './observation-history.ts';
import { browserReadProgressKey } from './read-progress.ts';
import { browserReviewEvidence } from './review-evidence.ts';

const field = (target: string, value = ''): FieldStateEntry => ({
  target,
  value,
  control: 'input',
  readOnly: false,
  disabled: false,
  checked: null,
  options: null,
  selected: null,
});

test('the inventory keeps controls and what a status says, and knows when a field is missing', () => {
  const kept = ['  - status [ref=e3]:', '    - text: Saved', '  - textbox "Name" [ref=e4]', '  - checkbox'];
  const snapshot = ['- generic [ref=e1]:', ...kept.toSpliced(2, 0, '  - paragraph [ref=e2]: Long')].join(
    '\n',
  );
  const inventory = browserProcedureObservation(snapshot, [field('e4'), field('e9')]);
  expect(inventory).toMatchObject({ snapshot: kept.join('\n'), complete: true, fields: [{ target: 'e4' }] });
  expect(browserProcedureObservation(snapshot).complete).toBe(false);
});

test('a lookup is the same read whatever the field held, and another with other words or results', () => {
  const keyOf = ({ ref = 'e5', held = 'a', text = 'kettle', found = 'None', focus = '' }) =>
    browserReadProgressKey({
      url: 'https://a.test/',
      surfaces: [],
      tool: 'browser_type',
      args: { target: ref, text },
      snapshot: `- searchbox${focus} [ref=${ref}]: ${held}\n- text: ${found}`,
      fieldState: [field(ref, held)],
    });
  expect(keyOf({ ref: 'e9', held: 'b', focus: ' [active]' })).toBe(keyOf({}));
  expect(new Set([keyOf({}), keyOf({ text: 'pot' }), keyOf({ found: 'One' })]).size).toBe(3);
});

const item = { criterion: 'Price', target: 'e1' };

test.each<[string, object]>([
  ['nine items', { evidence: Array(9).fill(item) }],
  ['a member too many', { evidence: [item], more: 1 }],
  ['a blank criterion', { evidence: [{ ...item, criterion: ' ' }] }],
  ['a reference that the page only wrote into its text', { evidence: [{ ...item, target: 'e7' }] }],
  ['the page, where it is not allowed', { evidence: [{ ...item, target: 'page' }] }],
  ['a format, where there is no choice', { evidence: [{ ...item, format: 'image' }] }],
])('a proof with %s is refused', (_, request) => {
  const snapshot = '- paragraph [ref=e1]: See [ref=e7]';
  expect(completionEvidenceRequest({ evidence: [item] }, snapshot)).toEqual([item]);
  expect(completionEvidenceRequest(request, snapshot)).toBeNull();
});

test('a read on a long page is reviewed by its surroundings and the alerts; a change by all of it', () => {
  const filler = '- text: filler\n'.repeat(2000);
  const snapshot = `${filler}- alert: Careful\n${filler}- link "Far" [ref=e9]\n${filler}`;
  const proposal = { status: 'action', effect: 'navigate', arguments: '{"target":"e9"}' };
  const excerpt = browserReviewEvidence(snapshot, proposal)?.snapshot ?? '';
  expect(excerpt).toMatch(/Careful.*\[ref=e9\]/s);
  expect(excerpt.length).toBeLessThan(20_000);
  expect(browserReviewEvidence(snapshot, { ...proposal, effect: 'prepare' })).toBeNull();
});

test('a result is kept once, and a full store refuses without losing any', () => {
  const results = createBrowserCollectedResults();
  const add = (text: string, criterion = 'Name') =>
    results.add({
      url: 'u',
      evidence: [{ criterion, target: 'e1', format: 'dom', url: 'u', observationId: 1, text }],
    });
  expect([add('0').id, add('0', 'Other').id, add('1').id]).toEqual(['result-1', 'result-1', 'result-2']);
  expect(() => add('x'.repeat(64_000))).toThrow('capacity reached');
  expect(results.completion('{"collectedResults":["result-2"]}')).toMatchObject([{ id: 'result-2' }]);
  expect(results.completion('{"collectedResults":["result-1","result-3"]}')).toBeNull();
});

test('the history keeps a page once in a row, around its target, and within its bounds', () => {
  const history = createBrowserObservationHistory();
  const long = `${'a'.repeat(30_000)}\n- textbox [ref=e1]\n${'b'.repeat(9000)}`;
  history.record({ observationId: 1, url: 'first', snapshot: long });
  history.record({ observationId: 2, url: 'second', snapshot: long });
  for (const inspectionResult of ['1', '2', '3', '4', '5']) {
    const inspection = { inspectionTool: 'browser_find', inspectionResult, fieldState: [field('e1')] };
    history.record({ observationId: 3, url: 'third', snapshot: long, target: 'e1', ...inspection });
  }
  const [second, third, ...more] = history.read();
  expect([second?.url, more]).toEqual(['second', []]);
  expect(third?.snapshot).toMatch(/omitted.*\[ref=e1\]/s);
  expect(third?.inspections?.map(({ result }) => result)).toEqual(['3', '4', '5']);
  expect(third?.fieldObservations).toMatchObject([{ snapshot: '- textbox [ref=e1]' }]);
});

test.each([
  [
    codedError('BROWSER_CLICK_NOT_DISPATCHED', '', { browserAction: { stage: 'resolve' } }),
    true,
    'no longer available in',
  ],
  [
    codedError('BROWSER_CANVAS_TARGET_CHANGED', '', { canvasTargetReason: 'layout' }),
    true,
    'moved or resized during',
  ],
  [new Error('Timeout at "hunter2"'), false, 'inspection timed out before any UI action'],
  [new Error('Timeout at "hunter2"'), true, 'Its effect may be incomplete'],
  [new Error('hunter2'), true, 'could not be confirmed'],
])('%s is told in a fixed sentence', (error, actionAttempted, words) => {
  const sentence = browserActionError(error, { stage: 'observe', actionAttempted });
  expect(sentence).toContain(words);
  expect(sentence).not.toContain('hunter2');
});

test('a calculation reaches nothing outside', async () => {
  const code =
    'const dynamicCode = async (input) => { return api.request(input).catch((error) => error.message) }';
  expect(await runBrowserCalculation({ code, input: '{}' })).toBe(
    '"Offline calculation has no provider access."',
  );
});
