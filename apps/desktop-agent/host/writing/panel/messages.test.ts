import { expect, test, vi } from 'vitest';
import type { PageView, Sender } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar, IpcHandler } from '../../bridge/authorized-ipc.ts';
import { type FieldToolsDictation, WRITING_PAGE_CHANNELS, type WritingEditorAdapter } from '../contract.ts';
import type { FieldCheckDecision } from '../policy/writing-policy.ts';
import { type ActiveWriting, answerPages } from './messages.ts';

const sender = { view: {} as PageView } as Sender;
const field = { tag: 'textarea' };
const rect = { left: 0, top: 0, width: 10, height: 10 };
const refusal = { allowed: false, reason: 'site_excluded', category: '' } as const;

function listen(decision: FieldCheckDecision = refusal, dictates = false) {
  const handlers = new Map<string, IpcHandler>();
  const panel = {
    prepare: vi.fn(),
    open: vi.fn(() => ({ ok: true, open: true })),
    fieldEvent: vi.fn(() => ({ ok: true })),
  };
  const onOpportunity = vi.fn();
  const checkField = vi.fn(() => decision);
  const active = { panel, onOpportunity, policy: { checkField } } as unknown as ActiveWriting;
  const dictation = { available: () => dictates, open: vi.fn(async () => ({ ok: true })) };
  const parts = {
    active: () => active,
    pages: {} as WritingEditorAdapter,
    composers: {} as WritingEditorAdapter,
    dictation: dictation as unknown as FieldToolsDictation,
    isTab: () => true,
  };
  const ipc = {
    handle: (channel: string, _policy: unknown, handler: IpcHandler) => handlers.set(channel, handler),
  };
  answerPages(ipc as unknown as AuthorizedIpcRegistrar, parts);
  const say = (name: keyof typeof WRITING_PAGE_CHANNELS, request: unknown) =>
    handlers.get(WRITING_PAGE_CHANNELS[name])?.(sender, request);
  return { say, panel, onOpportunity, checkField, dictation };
}

test.each([
  { field, focused: true, value: 'Dear Anna' },
  { field, selection: 'Dear Anna' },
  { field: { ...field, label: 'Password' } },
  { field: { tag: 'x'.repeat(201) } },
  { field: { ...field, maxLength: 1_000_000_001 } },
  { field: { ...field, maxLength: 1.5 } },
  { focused: true },
  null,
])('a page that asks about a field with %j is not even judged', (request) => {
  const { say, checkField, onOpportunity } = listen();
  expect(say('check', request)).toEqual({ allowed: false, reason: 'invalid_request', category: '' });
  expect([checkField, onOpportunity].flatMap(({ mock }) => mock.calls)).toEqual([]);
});

test('a field is offered what it may have, dictation also without AI Write', () => {
  const permitted = { allowed: true, aiWrite: 'available', profileId: 'ada', revision: 1 } as const;
  const offered = listen(permitted);
  expect(offered.say('check', { field, focused: true })).toEqual({ allowed: true, aiWrite: 'available' });
  expect(offered.onOpportunity).toHaveBeenCalledOnce();
  expect(listen().say('check', { field })).toEqual(refusal);
  expect(listen(refusal, true).say('check', { field })).toEqual({
    allowed: true,
    aiWrite: 'unavailable',
    dictation: true,
  });
});

test.each<[keyof typeof WRITING_PAGE_CHANNELS, object, object]>([
  ['open', { editorId: 'a', field, rect, toggle: true }, { editorId: 'a'.repeat(65) }],
  ['open', { editorId: 'a', field, rect, toggle: true }, { toggle: undefined }],
  ['open', { editorId: 'a', field, rect, toggle: true }, { text: 'Dear Anna' }],
  ['report', { editorId: 'a', kind: 'changed', rect }, { rect: { ...rect, width: -1 } }],
  ['report', { editorId: 'a', kind: 'changed', rect }, { rect: { ...rect, left: 1_000_001 } }],
  ['report', { editorId: 'a', kind: 'changed', rect }, { kind: 'sent' }],
  ['dictate', { editorId: 'a', field, rect }, { rect: { ...rect, width: 0 } }],
])('"%s" takes %j, but not with %j', async (name, request, fault) => {
  const { say, panel, dictation } = listen();
  expect(await say(name, { ...request, ...fault })).toEqual({ ok: false });
  expect([panel.open, panel.fieldEvent, dictation.open].flatMap(({ mock }) => mock.calls)).toEqual([]);
  expect(await say(name, request)).toMatchObject({ ok: true });
});
