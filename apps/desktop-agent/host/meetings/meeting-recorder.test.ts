import { expect, test, vi } from 'vitest';

import { createEmitter } from '#shell/engine/emitter.ts';
import type { PageView, ViewEvents } from '#shell/types/index.ts';
import { createMeetingRecorder } from './meeting-recorder.ts';

const MEETING = 'https://meet.google.com/abc-defg-hij';
const NEXT = 'https://meet.google.com/new-call-now';

function openPage(url: string) {
  const { on, emit } = createEmitter<ViewEvents>();
  const stop = vi.fn(async () => {});
  const recordSound = vi.fn((_: { slice(piece: object): void }) => ({ stop }));
  const view = { on, state: { url }, recordSound } as unknown as PageView;
  return {
    view,
    stop,
    hear: () => recordSound.mock.lastCall?.[0].slice({ bytes: new Uint8Array(), from: 0 }),
    go: (event: 'committed' | 'navigated-in-page', to: string) =>
      emit(event, { url: to, mainFrame: true, httpStatus: 200 } as never),
  };
}

test.each(['committed', 'navigated-in-page'] as const)(
  'a recording ends when its tab shows another meeting (%s)',
  async (event) => {
    const recorder = createMeetingRecorder({ transcribe: async () => '', append: async () => {} });
    const tab = openPage(`${MEETING}?authuser=0`);
    const { view: asker } = openPage('');
    expect(await recorder.start(tab.view, NEXT, 'n1', asker)).toBe(false);
    expect(recorder.state).toBeUndefined();

    expect(await recorder.start(tab.view, MEETING, 'n1', asker)).toBe(true);
    tab.go(event, `${MEETING}?hs=1`);
    expect(recorder.state).toEqual({ noteId: 'n1', ended: false });
    tab.go(event, NEXT);
    expect(recorder.state).toEqual({ noteId: 'n1', ended: true });
    expect(tab.stop).toHaveBeenCalled();
  },
);

test('trouble is over with the next piece that is written down, and is told at the end', async () => {
  const transcribe = vi.fn(async () => '').mockRejectedValueOnce(new Error('Busy'));
  const recorder = createMeetingRecorder({ transcribe, append: async () => {} });
  const tab = openPage(MEETING);
  await recorder.start(tab.view, MEETING, 'n1', openPage('').view);
  tab.hear();
  await expect.poll(() => recorder.state?.error).toBe('Busy');
  tab.hear();
  await expect.poll(() => recorder.state).toEqual({ noteId: 'n1', ended: false });
  expect(await recorder.stop()).toBe('Busy');
});
