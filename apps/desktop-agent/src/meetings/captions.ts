// A live transcription tells a sentence several times as it grows. The transcript keeps its longest form.
import { textOf, type UnreadMembers } from '#shared/checks.ts';
import type { MeetingCaption } from '#shared/meetings/note.ts';

const MOST_CAPTIONS = 5000;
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

/** What was written down late stands where it was said. */
export function addCaption(captions: readonly MeetingCaption[], added: MeetingCaption): MeetingCaption[] {
  const before = captions.findLastIndex(({ capturedAt }) => capturedAt <= added.capturedAt);
  return captions.toSpliced(before + 1, 0, added);
}

export function compactCaptions(captions: readonly MeetingCaption[]): MeetingCaption[] {
  const kept: MeetingCaption[] = [];
  for (const caption of captions) {
    const place = kept.findLastIndex(({ speaker }) => speaker === caption.speaker);
    const last = kept[place];
    if (last && growsFrom(caption.text, last.text)) kept[place] = caption;
    else if (last && growsFrom(last.text, caption.text)) continue;
    else if (!kept.some((one) => one.speaker === caption.speaker && one.text === caption.text))
      kept.push(caption);
  }
  return kept.slice(-MOST_CAPTIONS);
}

/** By whole words: "Nobody came" has not grown from "No". Where writing has no spaces, by letters. */
function growsFrom(text: string, start: string): boolean {
  const [words, first] = [wordsOf(text), wordsOf(start)];
  return first.every((word, index) => word === words[index]);
}

const UNSPACED = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]/gu;
const wordsOf = (text: string) =>
  text
    .toLowerCase()
    .replace(UNSPACED, ' $& ')
    .match(/[\p{L}\p{N}]+/gu) ?? [];
