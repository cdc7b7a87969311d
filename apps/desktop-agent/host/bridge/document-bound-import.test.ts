import { expect, test } from 'vitest';

import type { PageView, Sender, ViewEvents } from '#shell/types/index.ts';
import { createDocumentBoundImport } from './document-bound-import.ts';

type Start = ViewEvents['navigation-started'];

/** A page in which a test navigates. */
function openPage() {
  const listeners = new Set<(start: Start) => void>();
  const view = {
    state: { closed: false },
    mainFrame: {},
    on(_name: string, listener: (start: Start) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  } as unknown as PageView;
  const sender = { view, frame: view.mainFrame } as Sender;
  const navigate = (start: Partial<Start>) => {
    for (const listener of listeners) listener({ mainFrame: true, inPage: false, ...start } as Start);
  };
  return { sender, navigate, listeners };
}

test.each([
  ['a place in the same document', { inPage: true }, true],
  ['another frame', { mainFrame: false }, true],
  ['another document', {}, false],
] as const)('a page that moves to %s', async (_, start, isStillOwner) => {
  const { sender, navigate, listeners } = openPage();
  const ask = createDocumentBoundImport(
    () => true,
    async (ownsPage) => {
      navigate(start);
      return ownsPage();
    },
  );
  expect(await ask(sender)).toBe(isStillOwner);
  expect(listeners.size).toBe(0);
});

test('a frame inside the page gets nothing, and neither does a system without the browser', async () => {
  const run = () => Promise.reject(new Error('It was run.'));
  const { sender } = openPage();
  const inner = { ...sender, frame: {} as Sender['frame'] };
  expect(await createDocumentBoundImport(() => true, run)(inner)).toEqual({ ok: false, canceled: true });
  expect(await createDocumentBoundImport(() => false, run)(sender)).toEqual({
    ok: false,
    error: 'Import is unavailable on this device.',
  });
});
