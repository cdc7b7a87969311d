import { expect, test, vi } from 'vitest';
import type { JsonRecord } from '#shared/checks.ts';
import type { EditorCommand } from '#shared/writing/editor.ts';
import type { WritingRunSpec } from '#shared/writing/panel.ts';
import type { Bounds, Frame, PageView, Sender } from '#shell/types/index.ts';
import type { WritingEditorAdapter } from '../contract.ts';
import { createInputGate } from '../policy/input-gate.ts';
import { createWritingRewrite } from '../policy/rewrite-service.ts';
import { createWritingPolicy } from '../policy/writing-policy.ts';
import { createWritingSettings } from '../policy/writing-settings.ts';
import type { Transcript } from './dictation.ts';
import { createWritingPanel } from './writing-panel.ts';

const PANEL = 99;
const page = 'https://mail.example/';
const field = { tag: 'textarea' };
const rect = { left: 0, top: 0, width: 300, height: 50 };

/** The panel with its real policy, over pages that hold a text. */
function open() {
  const texts = new Map([1, 2].map((id) => [id, 'Me and him goes.']));
  const views = [1, 2].map((id) => {
    const view = { id, state: { closed: false, zoom: 1, focused: false }, focus: async () => {} };
    const frame = { url: page, view } as unknown as Frame;
    return { sender: { view: { ...view, mainFrame: frame } as unknown as PageView, frame } as Sender };
  });
  const commands: EditorCommand[] = [];
  const entering = vi.fn(async (): Promise<JsonRecord> => ({ ok: true, mode: 'draft', words: 3 }));
  const adapter: WritingEditorAdapter = {
    kind: 'page',
    paragraph: true,
    limits: '',
    acceptsPageEvents: true,
    async command({ view }, command) {
      commands.push(command);
      const text = texts.get(view.id) ?? '';
      if (command.type === 'capture') return { ok: true, id: 'c', text, field, mode: 'draft' };
      if (command.type === 'apply') {
        texts.set(view.id, command.text);
        return entering();
      }
      return { ok: true, mode: 'draft', words: 3 };
    },
    reply: () => ({ ok: false }),
    release: () => {},
    announce: () => {},
  };
  const settings = createWritingSettings({
    load: () => ({ enabled: true, aiWriteEnabled: true }),
    save: () => {},
  });
  const policy = createWritingPolicy({
    settings,
    context: () => ({ profileId: 'ada', incognito: false, topUrl: page, protectedDocument: false }),
  });
  const inputGate = createInputGate();
  const request = vi.fn(
    async (_facts: unknown, _signal: AbortSignal): Promise<unknown> => ({
      ok: true,
      result: { ok: true, data: { text: 'He and I go.' } },
    }),
  );
  const rewrite = createWritingRewrite({ policy, settings, inputGate, request });
  const shown: (Bounds | null)[] = [];
  const onStopped = vi.fn();
  const focusPanel = vi.fn(async () => {});
  const transcribe = vi.fn(
    async (): Promise<Transcript | null> => ({ status: 200, ok: true, text: ' Be kind. ' }),
  );
  let time = 0;
  const panel = createWritingPanel({
    host: {
      isPanelSender: () => true,
      panelViewId: () => PANEL,
      pageBounds: () => ({ x: 0, y: 0, width: 1200, height: 800 }),
      activePage: () => undefined,
      isPanel: () => true,
      prepare: () => {},
      showPanel: (bounds) => shown.push(bounds),
      hidePanel: () => shown.push(null),
      focusPanel,
      returnKeyboard: () => {},
      tell: () => {},
    },
    policy,
    settings,
    inputGate,
    rewrite,
    pages: adapter,
    composers: { ...adapter, field },
    transcribe,
    onStopped,
    nextId: () => crypto.randomUUID(),
    now: () => time,
  });

  function openFor(id: 1 | 2, toggle = false) {
    inputGate.mark(id);
    const { sender } = views[id - 1] as (typeof views)[0];
    return panel.open(sender, { editorId: `editor-${id}`, field, rect, toggle });
  }
  function press(spec: Partial<WritingRunSpec> = {}) {
    inputGate.mark(PANEL);
    return panel.requests.run({ action: 'fix_grammar', choice: 'auto', ...spec });
  }
  const senderOf = (id: 1 | 2) => (views[id - 1] as (typeof views)[0]).sender;
  const pass = (ms: number) => (time += ms);
  return {
    panel,
    openFor,
    press,
    senderOf,
    settings,
    inputGate,
    request,
    commands,
    entering,
    texts,
    shown,
    onStopped,
    focusPanel,
    transcribe,
    pass,
  };
}

test('the shortcut opens and closes the panel, and a page without a press opens nothing', () => {
  const { panel, openFor, senderOf, shown } = open();
  const request = { editorId: 'editor-1', field, rect, toggle: true };
  expect(panel.open(senderOf(1), request)).toEqual({ ok: false });
  expect([openFor(1, true), openFor(1, true)]).toEqual([
    { ok: true, open: true },
    { ok: true, open: false },
  ]);
  expect([shown.length, shown.at(-1)]).toEqual([2, null]);
});

test('the panel gets the keyboard however it was opened, so that no instruction is sent off with the text', () => {
  const { panel, openFor, inputGate, senderOf, focusPanel } = open();
  openFor(1);
  expect(focusPanel).toHaveBeenCalledTimes(1);
  inputGate.mark(2);
  panel.openComposer(senderOf(2), { editorId: 'composer', rect, toggle: false, private: false });
  expect(focusPanel).toHaveBeenCalledTimes(2);
});

test('one press sends one request, which changes the text', async () => {
  const { panel, openFor, press, texts, request } = open();
  openFor(1);
  expect(await press()).toEqual({ status: 'done', mode: 'draft', insert: false, words: 3 });
  expect(texts.get(1)).toBe('He and I go.');
  const facts = { action: 'fix_grammar', text: 'Me and him goes.', locale: 'en-US' };
  expect(request).toHaveBeenCalledWith(facts, expect.anything());

  const again = await panel.requests.run({ action: 'fix_grammar', choice: 'auto' });
  expect(again).toEqual({ status: 'denied', reason: 'no_user_action' });
  // The answer now equals the text.
  expect(await press()).toEqual({ status: 'same', mode: 'draft' });
  expect(request).toHaveBeenCalledTimes(2);
});

test.each<[string, Partial<WritingRunSpec>, object]>([
  ['nothing was wrong', {}, { status: 'same', mode: 'draft' }],
  [
    'it was asked for',
    { action: 'custom', instruction: 'Number them' },
    { status: 'error', reason: 'unsafe' },
  ],
])('an answer that differs in the marks of a list alone changed nothing, and %s', async (_, spec, answer) => {
  const { openFor, press, entering } = open();
  entering.mockResolvedValueOnce({ ok: true, mode: 'draft', words: 0, isUnchanged: true });
  openFor(1);
  expect(await press(spec)).toEqual(answer);
});

test.each<[string, Partial<WritingRunSpec>, string, object]>([
  ['an empty text', {}, ' ', { status: 'refused', reason: 'empty' }],
  ['a long text', {}, 'x'.repeat(4001), { status: 'refused', reason: 'too_long' }],
  ['a secret', {}, `ghp_${'a1'.repeat(20)}`, { status: 'denied', reason: 'secret_material' }],
  [
    'a secret in the instruction',
    { action: 'custom', instruction: `Use ghp_${'a1'.repeat(20)}` },
    'Hello',
    { status: 'denied', reason: 'secret_material' },
  ],
  ['an extra that the action has not', { tone: 'polite' }, 'Hello', { status: 'invalid_request' }],
  ['an action that nobody knows', { action: 'explode' as never }, 'Hello', { status: 'invalid_request' }],
])('%s is not sent', async (_, spec, text, answer) => {
  const { openFor, press, texts, request } = open();
  openFor(1);
  texts.set(1, text);
  expect(await press(spec)).toMatchObject(answer);
  expect(request).not.toHaveBeenCalled();
});

test.each<[string, (stage: ReturnType<typeof open>) => unknown]>([
  ['the panel opens for another editor', ({ openFor }) => openFor(2)],
  ['a setting changes', ({ settings }) => settings.update({ checkInPrivateBrowsing: true })],
  ['the page goes away', ({ panel }) => panel.dropPage(1)],
])('an answer that comes after %s changes nothing', async (_, happen) => {
  const stage = open();
  const answer = Promise.withResolvers<unknown>();
  stage.request.mockReturnValueOnce(answer.promise);
  stage.openFor(1);
  const running = stage.press();
  await vi.waitFor(() => expect(stage.request).toHaveBeenCalled());
  expect(await stage.press()).toEqual({ status: 'busy' });
  happen(stage);
  expect(stage.request.mock.lastCall?.[1].aborted).toBe(true);
  expect(stage.onStopped).toHaveBeenCalledOnce();
  answer.resolve({ ok: true, result: { ok: true, data: { text: 'He and I go.' } } });
  expect(await running).toEqual({ status: 'refused', reason: 'gone' });
  expect([...stage.texts.values()]).toEqual(['Me and him goes.', 'Me and him goes.']);
});

test.each([
  ['after', { ok: true }],
  ['before', { ok: false, reason: 'unsafe' }],
  ['midway', { ok: false, reason: 'left_over' }],
])(
  'whoever closes the panel while the text goes in hears whether it was before or after that: %s',
  async (at, answer) => {
    const { panel, openFor, press, commands, entering, onStopped } = open();
    const entered = Promise.withResolvers<JsonRecord>();
    entering.mockReturnValueOnce(entered.promise);
    openFor(1);
    const running = press();
    await vi.waitFor(() => expect(commands.at(-1)).toMatchObject({ type: 'apply' }));
    panel.close();
    expect(onStopped).not.toHaveBeenCalled();
    entered.resolve(answer);
    expect(await running).toEqual({ status: 'refused', reason: 'gone' });
    expect(onStopped.mock.calls).toEqual([[expect.anything(), at]]);
  },
);

test('a rewrite goes on while the person is in another tab, and its panel is back with them', async () => {
  const { panel, openFor, press, senderOf, request, texts, shown, onStopped } = open();
  const answer = Promise.withResolvers<unknown>();
  request.mockReturnValueOnce(answer.promise);
  openFor(1);
  const running = press();
  await vi.waitFor(() => expect(request).toHaveBeenCalled());
  const [mine, other] = [senderOf(1).view, senderOf(2).view];
  panel.tabShown(mine.window, other);
  expect(shown.at(-1)).toBeNull();
  answer.resolve({ ok: true, result: { ok: true, data: { text: 'He and I go.' } } });
  expect(await running).toMatchObject({ status: 'done' });
  expect(texts.get(1)).toBe('He and I go.');
  panel.relayout();
  expect(shown.at(-1)).not.toBeNull();
  panel.tabShown(mine.window, other);
  expect([panel.isOpen(), onStopped.mock.calls]).toEqual([false, []]);
});

test.each<[unknown, object]>([
  [null, { status: 'unavailable' }],
  [{ ok: false }, { status: 'invalid_response' }],
  [{ ok: true, data: { text: 'x'.repeat(133) } }, { status: 'invalid_response' }],
  [{ ok: true, data: { text: 'Pay 4111 1111 1111 1111' } }, { status: 'invalid_response' }],
  [{ ok: false, failure: { kind: 'unauthorized' } }, { status: 'sign_in_required' }],
  [
    { ok: false, failure: { kind: 'quota', scope: 'x', retryAfterSeconds: 30.2 } },
    { status: 'quota', scope: 'service', retryAfterSeconds: 31 },
  ],
  [
    { ok: false, failure: { kind: 'quota', scope: 'daily', retryAfterSeconds: 0 } },
    { status: 'quota', scope: 'daily' },
  ],
])('the service’s answer %j is told as %j', async (result, told) => {
  const { openFor, press, request, texts } = open();
  request.mockResolvedValueOnce({ ok: true, result });
  openFor(1);
  expect(await press()).toEqual(told);
  expect(texts.get(1)).toBe('Me and him goes.');
});

test('only the editor’s own page and frame move the panel', () => {
  const { panel, openFor, senderOf, shown } = open();
  openFor(1);
  const report = { editorId: 'editor-1', kind: 'geometry', rect: { ...rect, top: 200 } } as const;
  const otherFrame = { ...senderOf(1), frame: { url: page } as Frame };
  expect(panel.fieldEvent(senderOf(2), report)).toEqual({ ok: false });
  expect(panel.fieldEvent(otherFrame, report)).toEqual({ ok: false });
  expect(panel.fieldEvent(senderOf(1), { ...report, editorId: 'b' })).toEqual({ ok: false });
  expect(shown).toHaveLength(1);
  expect(panel.fieldEvent(senderOf(1), report)).toEqual({ ok: true });
  expect(shown[1]?.y).toBe((shown[0]?.y ?? 0) + 200);
});

test('a spoken instruction takes one press, one recording and one open panel', async () => {
  const { panel, openFor, inputGate, transcribe, pass } = open();
  const { dictateStart, dictateFinish, dictateCancel } = panel.requests;
  const start = async () => {
    inputGate.mark(PANEL);
    const started = await dictateStart(undefined);
    return started.ok ? started.id : started.reason;
  };
  const finish = (id: unknown, change = {}) =>
    dictateFinish({ id, audio: 'YWJj', mimeType: 'audio/webm;codecs=opus', seconds: 3, ...change });

  expect(await dictateStart(undefined)).toEqual({ ok: false, reason: 'unavailable' });
  openFor(1);
  expect(await dictateStart(undefined)).toEqual({ ok: false, reason: 'no_user_action' });
  const [first, second] = [await start(), await start()];
  expect(panel.isDictating()).toBe(true);
  expect(await finish(first)).toEqual({ ok: false, reason: 'not_started' });
  expect(await finish(second)).toEqual({ ok: true, text: 'Be kind.' });
  expect(transcribe).toHaveBeenCalledWith({ audio: 'YWJj', mimeType: 'audio/webm', seconds: 3 });
  expect(await finish(second)).toEqual({ ok: false, reason: 'not_started' });

  for (const wrong of [{ seconds: 91 }, { audio: 'a b' }, { mimeType: 'video/webm' }, { more: 1 }])
    expect(await finish(await start(), wrong)).toEqual({ ok: false, reason: 'invalid' });
  transcribe.mockResolvedValueOnce({ status: 402, ok: false, text: '' });
  expect(await finish(await start())).toEqual({ ok: false, reason: 'quota' });

  await dictateCancel({ id: await start() });
  expect(panel.isDictating()).toBe(false);
  const late = await start();
  pass(120_000);
  expect([panel.isDictating(), await finish(late)]).toEqual([false, { ok: false, reason: 'not_started' }]);
});
