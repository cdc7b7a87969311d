import { expect, test, vi } from 'vitest';

import { createEmitter } from '#shell/engine/emitter.ts';
import type { PageView, ViewEvents } from '#shell/types/index.ts';
import { createMeetingRecorder } from './meeting-recorder.ts';

const MEETING = 'https://meet.google.com/abc-defg-hij';
const NEXT = 'https://meet.google.com/new-call-now';

function openPage(url: string) {
  const { on, emit } = createEmitter<ViewEvents>();
  const stop = vi.fn(async () => {});
  const view = { on, state: { url }, recordSound: () => ({ stop }) } as unknown as PageView;
  return {
    view,
    stop,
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
