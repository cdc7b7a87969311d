import { expect, onTestFinished, test, vi } from 'vitest';
import { offerFeature } from '../core/registry.ts';
import { meetingNotes } from './meeting-notes.ts';

offerFeature('toast', () => ({ show() {} }));
offerFeature('orvanDialog', () => ({
  open: ({ onConfirm }: { onConfirm(result: object): void }) => onConfirm({}),
  close() {},
}));

const MEETING = { id: 'tab', url: 'https://meet.google.com/abc-defg-hij', title: 'Launch' };
const open = { id: 'n1', title: 'Launch', startedAt: '2026-01-01T10:00:00Z', transcript: [], sections: [] };

function openWindow(recording?: object, meeting = MEETING): void {
  vi.useFakeTimers();
  const answers: Record<string, object> = {
    'GET /api/agents': {
      agents: [{ id: 'orvanta.meeting_notes', availability: 'available', compatible: true }],
    },
    'GET /api/meeting-notes': { notes: [open] },
    'POST /api/meeting-notes': { note: open },
    'GET /api/config/product-policy/meetingCapture': {
      policy: { recordingLimitMs: 60_000 },
      expiresAt: Date.now() + 60_000,
    },
  };
  vi.stubGlobal('OrvanApi', {
    async json(path: string, { method = 'GET' } = {}) {
      const answer = answers[`${method} ${path}`];
      if (!answer) throw new Error('Meeting note was not found.');
      return answer;
    },
  });
  vi.stubGlobal('orvanBrowser', {
    inspectMeeting: async () => ({ ...meeting, ok: true, inMeeting: true, recording }),
    prepareMeetingAudio: async () => ({ ok: true }),
    recordMeetingAudio: async () => ({ ok: true }),
    stopMeetingAudio: async () => ({ ok: true }),
    captureMeetingCaptions: async () => ({ ok: true, captions: [] }),
  });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
}

test('a note that another window is taking is not called interrupted, nor is another one offered', async () => {
  const recording = { noteId: 'n1', ended: false };
  openWindow(recording);
  await meetingNotes.open();
  expect(meetingNotes.snapshot()).toMatchObject({ activeId: '', activeElsewhereId: 'n1' });
  meetingNotes.schedulePermissionPrompt(MEETING);
  for (const ended of [false, true, false]) {
    recording.ended = ended;
    await vi.advanceTimersByTimeAsync(10_000);
    expect(meetingNotes.snapshot().offer !== null).toBe(ended);
  }
  meetingNotes.schedulePermissionPrompt({});
});

test('a recording is over also when its note could not be finished', async () => {
  openWindow();
  await meetingNotes.start();
  expect(meetingNotes.snapshot().activeId).toBe('n1');
  await meetingNotes.stop();
  expect(meetingNotes.snapshot()).toMatchObject({ activeId: '', isFinishing: false, selectedId: 'n1' });
  expect(meetingNotes.snapshot().status).toBe('Meeting note was not found.');
});

test('a look at the call that comes late does not say again that it is recorded', async () => {
  openWindow();
  await meetingNotes.start();
  const [seen, sound] = [Promise.withResolvers<object>(), Promise.withResolvers<object>()];
  vi.stubGlobal('orvanBrowser', {
    ...window.orvanBrowser,
    inspectMeeting: () => seen.promise,
    stopMeetingAudio: () => sound.promise,
  });
  await vi.advanceTimersByTimeAsync(10_000);
  const stopped = meetingNotes.stop();
  seen.resolve({ ok: true, inMeeting: true });
  await vi.advanceTimersByTimeAsync(0);
  expect(meetingNotes.snapshot().status).toBe('Finishing your notes…');
  sound.resolve({ ok: true });
  await stopped;
});

test.each([
  ['Busy', ['Ada'], 'from 1 Google Meet caption segment. Direct audio transcription was unavailable.'],
  ['Busy', ['Ada', 'Meeting audio'], 'saved. Some of the meeting audio could not be transcribed.'],
  [undefined, [], 'ended without a transcript.'],
])('after the error %j the person hears what the notes of %j hold', async (error, speakers, told) => {
  openWindow();
  const { json } = window.OrvanApi;
  const transcript = speakers.map((speaker) => ({ speaker, text: 'In May.' }));
  vi.stubGlobal('OrvanApi', {
    json: async (path: string, options?: object) =>
      path.endsWith('/finish') ? { note: { ...open, transcript } } : json(path as never, options as never),
  });
  vi.stubGlobal('orvanBrowser', {
    ...window.orvanBrowser,
    stopMeetingAudio: async () => ({ ok: true, error }),
  });
  await meetingNotes.start();
  await meetingNotes.stop();
  expect(meetingNotes.snapshot().status).toContain(told);
});

test.each([
  [[], 2, 'finished and saved'],
  [['Ada'], 0, 'Some of the meeting audio'],
])(
  'sound that is not written down yet is tried again unless captions have the words: %j',
  async (speakers, times, told) => {
    openWindow();
    const { json } = window.OrvanApi;
    const transcript = speakers.map((speaker) => ({ speaker, text: 'In May.' }));
    const audio = { speaker: 'Meeting audio', text: 'In May.' };
    vi.stubGlobal('OrvanApi', {
      json: async (path: string, options?: object) => {
        if (path.endsWith('/finish')) return { note: { ...open, transcript: [...transcript, audio] } };
        if (path === '/api/meeting-notes' && !options) return { notes: [{ ...open, transcript }] };
        return json(path as never, options as never);
      },
    });
    const busy = { ok: true, error: 'Busy', canTryAgain: true };
    const writeMeetingAudioAgain = vi.fn(async () => ({ ok: true })).mockResolvedValueOnce(busy);
    vi.stubGlobal('orvanBrowser', {
      ...window.orvanBrowser,
      stopMeetingAudio: async () => busy,
      writeMeetingAudioAgain,
    });
    await meetingNotes.start();
    const stopped = meetingNotes.stop();
    for (let round = 0; round < times; round += 1) {
      await vi.advanceTimersByTimeAsync(0);
      const [sound, ...others] = meetingNotes.snapshot().unwritten;
      expect(sound).toMatchObject({ title: 'Launch' });
      expect(others).toEqual([]);
      sound?.answer(true);
    }
    await stopped;
    expect(meetingNotes.snapshot().unwritten).toEqual([]);
    expect(writeMeetingAudioAgain).toHaveBeenCalledTimes(times);
    expect(meetingNotes.snapshot().status).toContain(told);
  },
);

test('the next call is recorded and finished while a summary is still being written', async () => {
  openWindow();
  const { json } = window.OrvanApi;
  const summary = Promise.withResolvers<object>();
  vi.stubGlobal('OrvanApi', {
    json: (path: string, options?: object) =>
      path.endsWith('/finish') ? summary.promise : json(path as never, options as never),
  });
  const { start, stop, snapshot } = meetingNotes;
  const finished = [];
  for (const _call of ['first', 'next']) {
    await start();
    expect(snapshot().activeId).toBe('n1');
    finished.push(stop());
    await vi.advanceTimersByTimeAsync(0);
    expect(snapshot()).toMatchObject({ activeId: '', isFinishing: false });
  }
  expect(snapshot().summingUp).toHaveLength(2);
  summary.resolve({ note: open });
  await Promise.all(finished);
  expect(snapshot().summingUp).toEqual([]);
});

test('whoever is in a call is offered notes, and nothing is recorded until they agree', async () => {
  const call = { ...MEETING, url: 'https://meet.google.com/new-call-now' };
  openWindow(undefined, call);
  const { schedulePermissionPrompt: show, snapshot, answerOffer } = meetingNotes;
  show(call);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(snapshot()).toMatchObject({ offer: { url: call.url }, activeId: '' });
  show({ url: 'https://news.example/' });
  expect(snapshot().offer).toBeNull();
  show(call);
  await vi.advanceTimersByTimeAsync(2_000);
  await answerOffer(true);
  expect(snapshot()).toMatchObject({ offer: null, activeId: 'n1' });
  await meetingNotes.stop();
  show(call);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(snapshot().offer).toBeNull();

  // Next week’s call has the same address.
  const { inspectMeeting } = window.orvanBrowser!;
  const away = { ...call, ok: true, inMeeting: false };
  vi.stubGlobal('orvanBrowser', { ...window.orvanBrowser, inspectMeeting: async () => away });
  await vi.advanceTimersByTimeAsync(2_000);
  vi.stubGlobal('orvanBrowser', { ...window.orvanBrowser, inspectMeeting });
  await vi.advanceTimersByTimeAsync(2_000);
  expect(snapshot().offer).toMatchObject({ url: call.url });
  await answerOffer(true);
  await meetingNotes.stop();
  // They have left by closing the tab.
  const another = { ...call, id: 'another' };
  const inAnother = async () => ({ ...another, ok: true, inMeeting: true });
  vi.stubGlobal('orvanBrowser', { ...window.orvanBrowser, inspectMeeting: inAnother });
  show(another);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(snapshot().offer).toMatchObject({ url: call.url });
  await answerOffer(false);
  vi.stubGlobal('orvanBrowser', { ...window.orvanBrowser, inspectMeeting: async () => away });
  await vi.advanceTimersByTimeAsync(2_000);
  vi.stubGlobal('orvanBrowser', { ...window.orvanBrowser, inspectMeeting });
  show(call);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(snapshot().offer).toBeNull();
});
