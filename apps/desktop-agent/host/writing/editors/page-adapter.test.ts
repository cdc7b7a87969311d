import { afterEach, expect, test, vi } from 'vitest';
import type { Frame, PageView } from '#shell/types/index.ts';
import { CHANGE_TIMEOUT_MS, COMMAND_TIMEOUT_MS, createPageAdapter, frameChannel } from './page-adapter.ts';

afterEach(() => vi.useRealTimers());

function open() {
  vi.useFakeTimers();
  const sent: { id: string; editorId: string }[] = [];
  const view = { id: 1, state: { closed: false }, pretendFocus: async () => () => {} } as unknown as PageView;
  const frame = { detached: false, send: (_: string, value: never) => sent.push(value) } as unknown as Frame;
  let ids = 0;
  const adapter = createPageAdapter({
    kind: 'page',
    paragraph: true,
    limits: '',
    channel: frameChannel({ command: 'command' }),
    nextId: () => `c${++ids}`,
  });
  const target = { view, frame, editorId: 'a' };
  const ask = () => adapter.command(target, { type: 'undo' });
  return { adapter, target, view, frame, sent, ask };
}

test('an answer counts once, and only from the view and frame that were asked', async () => {
  const { adapter, view, frame, sent, ask } = open();
  const answer = ask();
  expect(sent).toEqual([{ id: 'c1', editorId: 'a', type: 'undo' }]);
  const reply = { id: 'c1', result: { ok: true } };
  const refused = [
    adapter.reply({ view: { id: 2 } as PageView, frame }, reply),
    adapter.reply({ view, frame: {} as Frame }, reply),
    adapter.reply({ view, frame }, { ...reply, more: 1 }),
    adapter.reply({ view, frame }, { id: 'c1', result: 'done' }),
  ];
  expect(refused.map(({ ok }) => ok)).toEqual([false, false, false, false]);
  expect(adapter.reply({ view, frame }, reply)).toEqual({ ok: true });
  expect(adapter.reply({ view, frame }, reply)).toEqual({ ok: false });
  expect(await answer).toEqual({ ok: true });
});

test('a command ends although nobody answers it', async () => {
  const { adapter, target, frame, ask } = open();
  const silent = adapter.command(target, { type: 'summary', choice: 'auto' });
  // It changes the text, which may take longer.
  const slow = ask();
  vi.advanceTimersByTime(COMMAND_TIMEOUT_MS);
  expect(await silent).toEqual({ ok: false, reason: 'timeout' });
  vi.advanceTimersByTime(CHANGE_TIMEOUT_MS - COMMAND_TIMEOUT_MS - 1);
  const late = ask();
  vi.advanceTimersByTime(1);
  expect(await slow).toEqual({ ok: false, reason: 'timeout' });
  const change = adapter.command(target, { type: 'apply', captureId: 'a', text: 'New' });
  adapter.release(1);
  expect(await late).toEqual({ ok: false, reason: 'gone' });
  // Whether the new text stands there has to be known.
  adapter.reply(target, { id: 'c4', result: { ok: true } });
  expect(await change).toEqual({ ok: true });
  Object.assign(frame, { detached: true });
  expect(await ask()).toEqual({ ok: false, reason: 'gone' });
});
