import { expect, test, vi } from 'vitest';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import { createInspection } from './inspection.ts';
import { describeWorkflowInput } from './inspector-view.ts';

function open(unsaved = '') {
  const calls: { body: unknown; resolve(reply: object): void }[] = [];
  const json = (_path: string, { body }: { body: unknown }) =>
    new Promise((resolve) => calls.push({ body, resolve }));
  const request = async (...asked: Parameters<typeof json>) => ({ json: json.bind(null, ...asked) });
  const sources = { run: vi.fn(), close: vi.fn(), keep: vi.fn(), onSaved: async () => null };
  const api = { json, request } as ApiGlobal;
  const inspection = createInspection({ source: 'new' }, false, { ...sources, api }, unsaved);
  async function answer(work: Promise<unknown>, reply: object, meanwhile?: () => void) {
    const call = await vi.waitUntil(() => calls.shift());
    meanwhile?.();
    call.resolve(reply);
    await work;
    return call.body;
  }
  return { ...sources, inspection, answer, now: inspection.state.snapshot };
}

const draft = { ok: true, draftId: 'd1', workflow: { id: 'draft-d1' }, message: 'Ready.' };

test('only steps that were reviewed for the very text can be tested', async () => {
  const { inspection, answer, run, now } = open();
  inspection.changeCommand('Count');
  expect(now().status, 'there are no steps yet that could differ').toBe('');
  await answer(inspection.run(), draft, () => inspection.changeCommand('Count twice'));
  expect(now()).toMatchObject({ draft: null, status: expect.stringMatching(/^Instructions changed/) });
  await answer(inspection.run(), draft);
  expect([now().status, run.mock.calls]).toEqual([expect.stringMatching(/Press Test changes/), []]);
  await inspection.run();
  expect(run).toHaveBeenCalledWith(draft.workflow);
});

test('what was typed stays for the next opening until it is saved', async () => {
  const { inspection, answer, keep, now } = open();
  inspection.changeCommand('Count');
  expect(keep.mock.lastCall).toEqual(['Count']);
  const again = open(keep.mock.lastCall?.[0]);
  expect(again.now()).toMatchObject({ command: 'Count', editorOpen: true });
  await answer(inspection.save(), draft);
  expect([now().status, keep.mock.lastCall], 'nothing is saved yet, and they are told so').toEqual([
    'The steps are updated. Press Save again.',
    ['Count'],
  ]);
  await answer(inspection.save(), { workflow: { id: 'user-1' } });
  expect(keep.mock.lastCall).toEqual(['']);
});

test('what is typed during a save stays, and is then an edit of the saved automation', async () => {
  const { inspection, answer, close, now } = open();
  await answer(inspection.review(), draft);
  await answer(inspection.save(), { workflow: { id: 'user-1' } }, () => inspection.changeCommand('Newer'));
  expect([now().status, close.mock.calls]).toEqual([
    expect.stringMatching(/^Saved the reviewed version/),
    [],
  ]);
  expect(await answer(inspection.save(), draft)).toEqual({ instructions: 'Newer', workflowId: 'user-1' });
});

test('an instruction that is given an address on another site moves there, and loses no address', async () => {
  const { inspection, answer } = open();
  inspection.state.patch({ workflow: { id: 'user-1', command: 'Count', domain: 'shop.example' } });
  const change = (url: string) => answer(inspection.changeWebsite(url), {});
  expect(await change('https://other.example/a')).toMatchObject({ domain: 'other.example' });
  expect(await change('https://www.shop.example/a')).not.toHaveProperty('domain');
});

test.each([
  ['$steps.fetch.items.0', 'Result from Fetch issues · items 0'],
  ['$inputs.limit', 'Limit: 10 (change when run)'],
  [
    { to: ['$item', '$inputs.team'], urgent: false },
    'to: Each item from the previous step, team — supplied when run · urgent: false',
  ],
])('the binding %j reads "%s"', (binding, words) => {
  const steps = [{ id: 'fetch', skillId: 'fetch', name: 'Fetch issues', inputs: {} }];
  const inputs = {
    type: 'object',
    properties: { limit: { title: 'Limit', default: 10 } },
    required: [],
  } as const;
  expect(describeWorkflowInput(binding, { steps, inputs })).toBe(words);
});
