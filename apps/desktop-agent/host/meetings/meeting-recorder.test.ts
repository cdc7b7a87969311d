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
    hear: (...words: string[]) => {
      for (const [from, word] of words.entries())
        recordSound.mock.lastCall?.[0].slice({ bytes: Buffer.from(word), from });
    },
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

/** Records a meeting with a service that fails for the words in `refused`. */
async function openRecording(...refused: string[]) {
  const note: string[] = [];
  const recorder = createMeetingRecorder({
    async transcribe(_noteId, sound) {
      const word = String(sound);
      if (refused.includes('all') || refused.includes(word)) throw new Error('Busy');
      return word;
    },
    append: async (_noteId, { text }) => void note.push(text),
  });
  const tab = openPage(MEETING);
  await recorder.start(tab.view, MEETING, 'n1', openPage('').view);
  return { recorder, tab, note, refused };
}

test('sound that could not be written down is kept, and can be tried again', async () => {
  const { recorder, tab, note, refused } = await openRecording('all');
  tab.hear('In', 'May');
  await expect.poll(() => recorder.state?.error).toBe('Busy');
  expect(await recorder.stop()).toEqual({ error: 'Busy', canTryAgain: true });
  expect(await recorder.tryAgain()).toEqual({ error: 'Busy', canTryAgain: true });
  refused.pop();
  expect(await recorder.tryAgain()).toEqual({});
  expect(note.toSorted()).toEqual(['In', 'May']);
});

test('sound that nobody wants to try again is not kept', async () => {
  const { recorder, tab, note, refused } = await openRecording('all');
  tab.hear('In');
  expect(await recorder.stop()).toEqual({ error: 'Busy', canTryAgain: true });
  recorder.forget('n1');
  refused.pop();
  expect(await recorder.tryAgain()).toEqual({});
  expect(note).toEqual([]);
});

test('what failed is written down as soon as something later is', async () => {
  const { recorder, tab, note, refused } = await openRecording('all');
  tab.hear('In');
  await expect.poll(() => recorder.state?.error).toBe('Busy');
  refused.pop();
  tab.hear('May');
  expect(await recorder.stop()).toEqual({});
  expect(note).toEqual(['May', 'In']);
});

test('sound that is refused while other sound is written down holds up nothing, and is told at the end', async () => {
  const { recorder, tab, note } = await openRecording('noise');
  tab.hear('noise', 'In', 'May');
  await expect.poll(() => note).toEqual(['In', 'May']);
  expect(recorder.state).toEqual({ noteId: 'n1', ended: false });
  expect(await recorder.stop()).toEqual({ error: 'Busy' });
});
