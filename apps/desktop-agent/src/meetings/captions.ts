// A live transcription tells a sentence several times as it grows. The transcript keeps its longest form.

import { textOf, type UnreadMembers } from '#shared/checks.ts';
import { cutCaption, joinCaptions } from '#shared/meetings/caption-pieces.ts';
import { MEETING_SOUND, type MeetingCaption } from '#shared/meetings/note.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { type Retelling, readWords, retell } from './retelling.ts';

const MOST_CAPTIONS = 5000;
/** The most captions on screen, with those that were corrected there. */
const MOST_ON_SCREEN = 200;
/** The instructions of a transcription, which it may repeat when there is silence. */
const ECHO =
  /^context:\s*#{1,3}(?:\s|$)|preserve multilingual and code-switched speech.*do not translate, summarize, or answer/is;

/** A caption as a page sent it; empty for what says nothing. Of any length: it is cut to pieces where it is kept. */
export function readCaption(given: UnreadMembers<MeetingCaption>): MeetingCaption[] {
  const text = oneLine(given.text);
  if (!text || ECHO.test(text)) return [];
  const capturedAt = textOf(given.capturedAt) || new Date().toISOString();
  return [{ speaker: oneLine(given.speaker, 120) || 'Speaker', text, capturedAt }];
}

/** Adds what the meeting's page shows now, or a piece of its sound. */
export function addCaptions(
  transcript: readonly MeetingCaption[],
  added: readonly MeetingCaption[],
): MeetingCaption[] {
  const rows = joinCaptions(added);
  const shown = rows.filter((caption) => !isSound(caption));
  return rows
    .filter(isSound)
    .reduce(addSound, addShown(joinCaptions(transcript), shown))
    .flatMap(cutCaption)
    .slice(-MOST_CAPTIONS);
}

const isSound = ({ speaker }: MeetingCaption) => speaker === MEETING_SOUND;

/** The captions with what was heard. Silence may be written down as the same words again and again. */
function addSound(captions: readonly MeetingCaption[], added: MeetingCaption): readonly MeetingCaption[] {
  return captions.findLast(isSound)?.text === added.text ? captions : addInTime(captions, added);
}

/**
 * Adds what a page shows to the transcript. It shows the end of what was said, again and again while it
 * grows. Laid over the end of the transcript, it tells somebody's second "Yes" from the first one, which
 * answers another question.
 */
function addShown(
  transcript: readonly MeetingCaption[],
  shown: readonly MeetingCaption[],
): readonly MeetingCaption[] {
  const told = transcript.filter((caption) => !isSound(caption)).slice(-MOST_ON_SCREEN);
  const again = pairUp(told, shown);
  const known = new Set([...again.values()].map(({ row }) => row));
  const captions = transcript.map((caption) => {
    const { row, text = '' } = again.get(caption) ?? {};
    return row && text !== caption.text ? { ...row, text } : caption;
  });
  return shown.filter((caption) => !known.has(caption)).reduce(addInTime, captions);
}

/**
 * How much speaks for two rows being the same one. What is only possible is so when the rows around it are, or when the
 * row changed just now: it doesn't leave the screen so soon.
 */
const WORTH = { alike: 10, likely: 4, possible: 0 };
const JUST_NOW_MS = 4000;
/** How many words nobody says again. */
const MANY_WORDS = 20;
/**
 * What it costs when the last caption isn't there. Captions leave the screen from the top. When what was told
 * last is not there, it may have been a noise that was taken for a word: two rows before it say so, or a long
 * one. A short one alone is said once more.
 */
const LAST_IS_GONE = -21;
const IS_GONE = -5;
const IS_NEW_ABOVE = -1;

function worthOf({ kind, common }: Retelling): number {
  if (common >= MANY_WORDS) return 1 - LAST_IS_GONE;
  return WORTH[kind] + (kind === 'alike' ? Math.min(common, 10) : 0);
}

/** Lays the rows on screen over the end of what was told. Gives each that is told again, with what both say together. */
function pairUp(told: readonly MeetingCaption[], shown: readonly MeetingCaption[]) {
  const now = shown.map(({ text }) => readWords(text));
  // A page may keep what was said in the last half hour. Most of that needs no comparing by words.
  const isUnchanged = shown.map(
    (row, at) =>
      (now[at]?.words.length ?? 0) >= MANY_WORDS &&
      told.some(({ speaker, text }) => row.speaker === speaker && row.text === text),
  );
  const again = told.map(({ speaker, text, capturedAt }) => {
    const before = readWords(text);
    return shown.map((row, at): Retelling | undefined => {
      if (row.speaker !== speaker || (isUnchanged[at] && row.text !== text)) return undefined;
      const retelling = retell(before, now[at] as typeof before);
      const isJustNow = Date.parse(row.capturedAt) - Date.parse(capturedAt) <= JUST_NOW_MS;
      return retelling?.kind === 'possible' && isJustNow ? { ...retelling, kind: 'likely' } : retelling;
    });
  });
  const most = told.map((_, at) => [...shown.map(() => 0), LAST_IS_GONE * (told.length - at)]);
  // What is shown after all that was told is new.
  const count = (at: number, row: number) => most[at]?.[row] ?? 0;
  const paired = (at: number, row: number) => {
    const retelling = again[at]?.[row];
    return retelling ? worthOf(retelling) + count(at + 1, row + 1) : Number.NEGATIVE_INFINITY;
  };
  for (let at = told.length - 1; at >= 0; at -= 1) {
    for (let row = shown.length - 1; row >= 0; row -= 1) {
      const isGone = count(at + 1, row) + IS_GONE;
      const isNewAbove = count(at, row + 1) + IS_NEW_ABOVE;
      (most[at] as number[])[row] = Math.max(paired(at, row), isGone, isNewAbove);
    }
  }
  const pairs = new Map<MeetingCaption, { row: MeetingCaption; text: string }>();
  const start = told.reduce((best, _, at) => (count(at, 0) >= count(best, 0) ? at : best), 0);
  if (count(start, 0) <= 0) return pairs;
  for (let [at, row] = [start, 0]; at < told.length && row < shown.length; ) {
    const retelling = again[at]?.[row];
    if (retelling && count(at, row) === paired(at, row)) {
      pairs.set(told[at++] as MeetingCaption, { row: shown[row++] as MeetingCaption, text: retelling.text });
    } else if (count(at, row) === count(at + 1, row) + IS_GONE) at += 1;
    else row += 1;
  }
  return pairs;
}

/** Adds a caption at its time. What was written down late stands where it was said. */
function addInTime(captions: readonly MeetingCaption[], added: MeetingCaption): readonly MeetingCaption[] {
  const before = captions.findLastIndex(({ capturedAt }) => capturedAt <= added.capturedAt);
  return captions.toSpliced(before + 1, 0, added);
}
