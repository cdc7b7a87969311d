// A live transcription tells a sentence several times as it grows. The transcript keeps its longest form.
import { textOf, type UnreadMembers } from '#shared/checks.ts';
import { MEETING_SOUND, type MeetingCaption } from '#shared/meetings/note.ts';

const MOST_CAPTIONS = 5000;
/** With those that were corrected there. */
const MOST_ON_SCREEN = 200;
/** A transcription of silence may repeat its own instructions. */
const ECHO =
  /^context:\s*#{1,3}(?:\s|$)|preserve multilingual and code-switched speech.*do not translate, summarize, or answer/is;

export const plainText = (value: unknown, longest: number) =>
  textOf(value).replace(/\s+/g, ' ').trim().slice(0, longest);

/** Empty for what says nothing. */
export function readCaption(given: UnreadMembers<MeetingCaption>): MeetingCaption[] {
  const text = plainText(given.text, 1200);
  if (!text || ECHO.test(text)) return [];
  const capturedAt = textOf(given.capturedAt) || new Date().toISOString();
  return [{ speaker: plainText(given.speaker, 120) || 'Speaker', text, capturedAt }];
}

/** Adds what the meeting's page shows now, or a piece of its sound. */
export function addCaptions(
  transcript: readonly MeetingCaption[],
  added: readonly MeetingCaption[],
): MeetingCaption[] {
  const heard = added.filter(isSound);
  const shown = added.filter((caption) => !isSound(caption));
  return heard.reduce(addSound, addShown(transcript, shown)).slice(-MOST_CAPTIONS);
}

const isSound = ({ speaker }: MeetingCaption) => speaker === MEETING_SOUND;

/** Silence may be written down as the same words again and again. */
function addSound(captions: readonly MeetingCaption[], added: MeetingCaption): readonly MeetingCaption[] {
  return captions.findLast(isSound)?.text === added.text ? captions : addInTime(captions, added);
}

/**
 * A page shows the end of what was said, again and again while it grows. Laid over the end of the transcript, it tells
 * somebody's second "Yes" from the first one, which answers another question.
 */
function addShown(
  transcript: readonly MeetingCaption[],
  shown: readonly MeetingCaption[],
): readonly MeetingCaption[] {
  const told = transcript.filter((caption) => !isSound(caption)).slice(-MOST_ON_SCREEN);
  const again = pairUp(told, shown);
  const captions = transcript.map((caption) => {
    const now = again.get(caption);
    return now && (growsFrom(now.text, caption.text) || !growsFrom(caption.text, now.text)) ? now : caption;
  });
  const known = new Set(again.values());
  return shown.filter((caption) => !known.has(caption)).reduce(addInTime, captions);
}

/** The longest run of captions that are in both, in the same order: what was told, with how it is shown now. */
function pairUp(told: readonly MeetingCaption[], shown: readonly MeetingCaption[]) {
  const isAgain = (at: number, row: number): boolean => {
    const [before, now] = [told[at], shown[row]];
    if (before?.speaker !== now?.speaker || !before || !now) return false;
    // Nothing can have been said after the last one on screen.
    if (row === shown.length - 1 && at !== told.length - 1) return false;
    return (
      growsFrom(now.text, before.text) ||
      growsFrom(before.text, now.text) ||
      // Captions leave the screen from the top: what follows one that is still there has not gone.
      (row > 0 && isCorrected(now.text, before.text) && isAgain(at - 1, row - 1))
    );
  };
  const most = Array.from({ length: told.length + 1 }, () => new Array<number>(shown.length + 1).fill(0));
  const count = (at: number, row: number) => most[at]?.[row] ?? 0;
  for (let at = told.length - 1; at >= 0; at -= 1) {
    for (let row = shown.length - 1; row >= 0; row -= 1) {
      const paired = isAgain(at, row) ? 1 + count(at + 1, row + 1) : 0;
      (most[at] as number[])[row] = Math.max(paired, count(at + 1, row), count(at, row + 1));
    }
  }
  const pairs = new Map<MeetingCaption, MeetingCaption>();
  for (let [at, row] = [0, 0]; count(at, row) > 0; ) {
    if (count(at + 1, row) === count(at, row)) at += 1;
    else if (isAgain(at, row) && count(at, row) === 1 + count(at + 1, row + 1)) {
      pairs.set(told[at++] as MeetingCaption, shown[row++] as MeetingCaption);
    } else row += 1;
  }
  return pairs;
}

/** What was written down late stands where it was said. */
function addInTime(captions: readonly MeetingCaption[], added: MeetingCaption): readonly MeetingCaption[] {
  const before = captions.findLastIndex(({ capturedAt }) => capturedAt <= added.capturedAt);
  return captions.toSpliced(before + 1, 0, added);
}

/** By whole words: "Nobody came" has not grown from "No". Where writing has no spaces, by letters. */
function growsFrom(text: string, start: string): boolean {
  const [words, first] = [wordsOf(text), wordsOf(start)];
  return first.every((word, index) => word === words[index]);
}

/** What was misheard at first, and may say the opposite: half of its words are still in their places. */
function isCorrected(text: string, misheard: string): boolean {
  // "Can’t" is one word here.
  const [words = [], first = []] = [text, misheard].map((one) => wordsOf(one.replace(/['’]/g, '')));
  return first.length > 2 && first.filter((word, index) => word === words[index]).length >= first.length / 2;
}

const UNSPACED = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]/gu;
const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .replace(UNSPACED, ' $& ')
    .match(/[\p{L}\p{N}]+/gu) ?? [];
