import { expect, test } from 'vitest';

import { examplePolicy } from '../example/example-policy.ts';
import { describeProviderEvidence, evidenceBytes } from './describe-evidence.ts';
import { limitProviderPlannerTools, PROVIDER_EVIDENCE_TOOL } from './planner-tools.ts';
import { projectProviderEvidence } from './project-evidence.ts';
import { validateProviderEvidencePolicy } from './provider-evidence-policy.ts';

const policy = validateProviderEvidencePolicy(examplePolicy().providerEvidence);
const result = (length: number) => ({ text: 'x'.repeat(length) });
const call = (tool: string, length: number) => ({ tool, arguments: {}, result: result(length) });

function included(transcript: unknown[], changes: object = {}, options = {}): number[] {
  const projected = projectProviderEvidence(transcript, { ...policy, ...changes }, options);
  return projected.flatMap((entry, index) => (entry.resultIncluded ? [index] : []));
}

test('describes a value by its shape, also when it came as JSON text', () => {
  expect(describeProviderEvidence('{"a":1,"b":2}', { descriptionKeys: 1 })).toStrictEqual({
    type: 'object',
    serializedBytes: 19,
    keys: ['a'],
    keyCount: 2,
  });
  expect(describeProviderEvidence('é', policy)).toStrictEqual({
    type: 'string',
    serializedBytes: 4,
    length: 1,
  });
  expect(describeProviderEvidence(undefined, policy)).toStrictEqual({ type: 'null', serializedBytes: 4 });
});

test('sends small results whole and describes large ones', () => {
  const large = { 'a/b~c': 1, list: result(13_000) };
  const transcript = [
    { ...call('read', 10), approval: { status: 'approved', by: 'x' }, durationMs: 3 },
    {
      tool: 'read',
      arguments: { page: 2 },
      result: large,
      resultRef: 'kept',
      approval: { status: 'denied' },
    },
  ];
  expect(projectProviderEvidence(transcript, policy)).toStrictEqual([
    {
      tool: 'read',
      arguments: {},
      resultRef: 'result-0',
      resultIncluded: true,
      approval: { status: 'approved' },
      result: result(10),
    },
    {
      tool: 'read',
      arguments: { page: 2 },
      resultRef: 'kept',
      resultIncluded: false,
      result: {
        omitted: true,
        type: 'object',
        serializedBytes: evidenceBytes(large),
        keys: ['a/b~c', 'list'],
        keyCount: 2,
        preview: {
          complete: false,
          members: [
            { path: '/a~1b~0c', value: 1, complete: true },
            { path: '/list', description: describeProviderEvidence(large.list, policy), complete: false },
          ],
        },
      },
    },
  ]);
});

test('of a long text that is read in pieces, the piece just read is always sent whole', () => {
  const piece = {
    tool: PROVIDER_EVIDENCE_TOOL,
    arguments: { resultRef: 'result-0', path: '/content/0/text', offset: 100_000 },
    result: {
      path: '/content/0/text',
      type: 'string',
      offset: 100_000,
      ...result(2_000),
      nextOffset: 102_000,
    },
  };
  const pieces = Array.from({ length: 120 }, () => piece);
  for (let read = 1; read <= pieces.length; read++)
    expect(included(pieces.slice(0, read))).toContain(read - 1);
});

test('chooses what fits by class, then by age', () => {
  const transcript = [call('sites', 3_000), call('read', 3_000), call('read', 3_000)];
  const options = { prerequisiteTools: ['sites'], maximumBytes: 4_500 };
  expect(included(transcript, {}, options)).toEqual([2]);
  expect(included(transcript, { recency: 'oldest_first' }, options)).toEqual([1]);
  expect(included(transcript, { priority: ['prerequisite', 'result'] }, options)).toEqual([0]);
});

test('lets each kind of tool have its own largest result', () => {
  const transcript = ['sites', 'read', PROVIDER_EVIDENCE_TOOL].flatMap((tool) => [
    call(tool, 90),
    call(tool, 190),
  ]);
  const limits = { inlinePrerequisiteBytes: 50, inlineResultBytes: 150, inlineReadBytes: 250 };
  expect(included(transcript, limits, { prerequisiteTools: ['sites'] })).toEqual([2, 4, 5]);
});

test('never grows past its cap, whatever it is asked', () => {
  const transcript = Array.from({ length: 12 }, () => call('read', 11_000));
  for (const maximumBytes of [0, 2.5, 1_000_000]) {
    const projected = projectProviderEvidence(transcript, policy, { maximumBytes });
    expect(evidenceBytes(projected)).toBeLessThanOrEqual(64_000);
    expect(projected.filter((entry) => entry.resultIncluded)).toHaveLength(5);
  }
});

test('gives up previews before it gives up', () => {
  const transcript = [
    { tool: 'read', result: Object.fromEntries([...'abcdefgh'].map((key) => [key, result(200)])) },
  ];
  const small = { ...policy, inlineResultBytes: 1 };
  const full = evidenceBytes(projectProviderEvidence(transcript, small));
  const [bare] = projectProviderEvidence(transcript, small, { maximumBytes: full - 1 });
  expect(bare?.result).not.toHaveProperty('preview');
  expect(() => projectProviderEvidence(transcript, small, { maximumBytes: 50 })).toThrow(
    expect.objectContaining({ code: 'PROVIDER_CONTEXT_BUDGET' }),
  );
});

test('keeps what an earlier projection left out, within the budgets of today', () => {
  const transcript = [{ tool: 'read', result: { a: 'short', b: 'x'.repeat(100), c: 1 }, note: 'x' }];
  const earlier = projectProviderEvidence(transcript, { ...policy, inlineResultBytes: 1 });
  const today = { ...policy, previewMembers: 2, previewValueBytes: 50, descriptionKeys: 1 };
  const [entry] = projectProviderEvidence(earlier, today);
  expect(entry).toMatchObject({
    resultRef: 'result-0',
    resultIncluded: false,
    result: {
      keys: ['a'],
      keyCount: 3,
      preview: {
        members: [
          { path: '/a', value: 'short' },
          { path: '/b', description: { type: 'string', length: 100 }, complete: false },
        ],
      },
    },
  });
  expect(projectProviderEvidence(undefined, policy)).toEqual([]);
});

test('always hands the planner the evidence reader', () => {
  const reader = { name: PROVIDER_EVIDENCE_TOOL };
  const tools = Array.from({ length: 5 }, (_, index) => ({ name: `tool ${index}` }));
  expect(limitProviderPlannerTools([reader, ...tools, reader], 2)).toEqual([tools[0], tools[1], reader]);
  expect(limitProviderPlannerTools(undefined, 2)).toEqual([]);
});
