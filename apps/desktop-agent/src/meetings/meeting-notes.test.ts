import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { cutCaption } from '#shared/meetings/caption-pieces.ts';
import type { MeetingCaption } from '#shared/meetings/note.ts';
import { addCaptions } from './captions.ts';
import { createMeetingNotes, type SummarizeMeeting } from './meeting-notes.ts';

const said = (line: string) => {
  const [speaker = '', text = ''] = line.split(': ');
  return { speaker, text, capturedAt: '' };
};

test.for<[screens: string[][], transcript: string[]]>([
  [[['A: we open'], ['A: We open in May.'], ['A: we open']], ['A: We open in May.']],
  [
    [['A: No'], ['A: Nobody came']],
    ['A: No', 'A: Nobody came'],
  ],
  [
    [['A: Yes'], ['A: Yes', 'B: Yes']],
    ['A: Yes', 'B: Yes'],
  ],
  [[['A: Well'], ['A: …']], ['A: Well']],
  [
    [['A: Yes'], ['A: Yes', 'A: Yes but late']],
    ['A: Yes', 'A: Yes but late'],
  ],
  [
    [['A: We need ten chairs'], ['A: We need ten tables']],
    ['A: We need ten chairs', 'A: We need ten tables'],
  ],
  [
    [
      ['B: Yes', 'A: We can’t raise the'],
      ['B: Yes', 'A: We can raise the prices'],
    ],
    ['B: Yes', 'A: We can raise the prices'],
  ],
  [[['A: 予算'], ['A: 予算は三百万'], ['A: 予算は三百万円です。']], ['A: 予算は三百万円です。']],
  [
    [
      ['A: May?', 'B: Yes'],
      ['A: May?', 'B: Yes', 'A: And June?'],
      ['B: Yes', 'A: And June?', 'B: Yes'],
      ['A: And June?', 'B: Yes but late', 'A: Paid?'],
      // The screen was empty for a while.
      ['B: Yes'],
    ],
    ['A: May?', 'B: Yes', 'A: And June?', 'B: Yes but late', 'A: Paid?', 'B: Yes'],
  ],
  // What was taken for a word has gone again.
  [
    [
      ['A: May?', 'B: Yes', 'A: Hm'],
      ['A: May?', 'B: Yes'],
    ],
    ['A: May?', 'B: Yes', 'A: Hm'],
  ],
  // Somebody asks once more, after a silence.
  [
    [['A: Does anybody have another question', 'B: No'], ['A: Does anybody have another question']],
    ['A: Does anybody have another question', 'B: No', 'A: Does anybody have another question'],
  ],
  [
    [
      ['A: Good morning, we open the shop'],
      ['A: we open the shop in mai with'],
      ['A: open the shop in May with music'],
    ],
    ['A: Good morning, we open the shop in May with music'],
  ],
  [
    [['Meeting audio: Yes'], ['A: May?'], ['A: May?'], ['Meeting audio: Yes we do']],
    ['Meeting audio: Yes', 'A: May?', 'Meeting audio: Yes we do'],
  ],
])('%j is kept as %j', ([screens, transcript]) => {
  const kept = screens.reduce<MeetingCaption[]>((before, shown) => addCaptions(before, shown.map(said)), []);
  expect(kept.map(({ speaker, text }) => `${speaker}: ${text}`)).toEqual(transcript);
});

test.for<[words: string[], secondsBetween: number, transcript: string[]]>([
  [['We can’t', 'We can start in March'], 2, ['We can start in March']],
  [['We open in May', 'We open in June'], 30, ['We open in May', 'We open in June']],
])('of %j alone on the screen, %i seconds apart, %j is kept', ([words, secondsBetween, transcript]) => {
  const kept = words.reduce<MeetingCaption[]>((before, text, at) => {
    const capturedAt = new Date(at * secondsBetween * 1000).toISOString();
    return addCaptions(before, [{ speaker: 'A', text, capturedAt }]);
  }, []);
  expect(kept.map(({ text }) => text)).toEqual(transcript);
});

test.for([
  ['a row that keeps all words', ' ', 1e6],
  ['a row that keeps the last words', ' ', 30],
  ['a row of unspaced writing', '', 1e6],
] as const)('who talks for minutes is written down once, from %s', ([, space, kept]) => {
  const words = Array.from({ length: 1500 }, (_, at) =>
    space ? `w${((at * at) % 9973) % 300}` : String.fromCodePoint(0x4e00 + at),
  );
  let transcript: MeetingCaption[] = [];
  for (let told = 5; told <= words.length; told += 5) {
    const shown = words.slice(Math.max(0, told - kept), told);
    // The last word is misheard at first, and one of the first is understood late.
    if (told % 3 === 1) shown[shown.length - 1] = 'Hm';
    if (told < 700 && kept > told) shown[3] = 'in between';
    const row = { speaker: 'A', text: shown.join(space), capturedAt: `${told}` };
    const noise = told === 400 ? [{ ...row, speaker: 'B', text: 'Hm' }] : [];
    transcript = addCaptions(transcript, [...cutCaption(row), ...noise]);
  }
  const pieces = transcript.filter(({ speaker }) => speaker === 'A').map(({ text }) => text);
  expect(pieces.join(space)).toBe(words.join(space));
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThanOrEqual(1200);
});

async function openNotes(summarize: SummarizeMeeting) {
  const folder = await mkdtemp(join(tmpdir(), 'meetings-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const open = () => createMeetingNotes(folder, summarize);
  const notes = open();
  const { id } = await notes.createMeetingNote({ meetingUrl: 'https://meet.google.com/abc' });
  return { notes, id, open };
}

test('a meeting is summed up once, also when some of its sound was lost', async () => {
  let summaries = 0;
  const { notes, id } = await openNotes(async () => {
    summaries += 1;
    return [{ title: 'Decisions', items: ['May'] }];
  });
  await notes.appendMeetingCaptions(id, [{ text: ' ' }, { speaker: 'Ada', text: 'In  May.' }]);
  await notes.markMeetingNoteFailed(id);
  const [first, second] = await Promise.all([notes.finishMeetingNote(id), notes.finishMeetingNote(id)]);
  expect(first).toMatchObject({
    summaryStatus: 'completed',
    transcript: [{ speaker: 'Ada', text: 'In May.' }],
  });
  expect(second).toBe(first);
  expect(await notes.finishMeetingNote(id)).toMatchObject({ summaryStatus: 'completed' });
  expect(summaries).toBe(1);
  await expect(notes.appendMeetingCaptions(id, [])).rejects.toThrow('already complete');
});

test('what is written down late stands where it was said', async () => {
  const { notes, id } = await openNotes(async () => []);
  for (const [second, text] of [
    [1, 'We open'],
    [3, 'Then we party'],
    [2, 'In May'],
  ] as const)
    await notes.appendMeetingCaptions(id, [{ text, capturedAt: new Date(second * 1000).toISOString() }]);
  const note = await notes.findMeetingNote(id);
  expect(note?.transcript.map(({ text }) => text)).toEqual(['We open', 'In May', 'Then we party']);
});

test('a summary that a crash has cut off is made later, and one that fails costs no word and can be made again', async () => {
  let answer: () => Promise<unknown> = () => new Promise(() => {});
  const { notes, id, open } = await openNotes(() => answer());
  await notes.appendMeetingCaptions(id, [{ text: 'In May.' }]);
  void notes.finishMeetingNote(id);
  await expect.poll(async () => (await notes.findMeetingNote(id))?.summaryStatus).toBe('pending');
  answer = async () => [{ title: 'a'.repeat(101), items: [] }];
  expect(await open().finishMeetingNote(id)).toMatchObject({
    summaryStatus: 'failed',
    transcript: [{ text: 'In May.' }],
  });
  answer = async () => [{ title: 'Decisions', items: ['May'] }];
  expect(await open().finishMeetingNote(id)).toMatchObject({ summaryStatus: 'completed' });
});

test.for(['http://meet.google.com/a', 'https://meet.google.com.evil.test/a', 'nowhere'])(
  'no notes are taken at %s',
  async (meetingUrl) => {
    const { notes } = await openNotes(async () => []);
    await expect(notes.createMeetingNote({ meetingUrl })).rejects.toThrow('supported meeting URL');
  },
);
