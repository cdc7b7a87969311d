/** What was done to a text that already stood in its field. Others may write there, too, before it is done again. */
export interface TextChange {
  /** How many letters at the start and at the end of the text are from before. */
  readonly start: number;
  readonly end: number;
  /** How many letters stood between them. */
  readonly replaced: number;
}

/** By how many letters around it a place is found again. */
const NEAR = 40;
const LONG_LINE = 100;

/**
 * What was changed in a text. Nothing for one that was written anew, nor for a value such as a number, a name
 * or a state.
 */
export function textChange(was: string, text: string): TextChange | undefined {
  const isAfter = text.startsWith(was.trimEnd());
  const isBefore = !isAfter && text.endsWith(was.trimStart());
  const most = Math.min(was.length, text.length);
  let start = 0;
  while (!isBefore && start < most && was[start] === text[start]) start += 1;
  let end = 0;
  while (!isAfter && end < most - start && was.at(-1 - end) === text.at(-1 - end)) end += 1;
  const replaced = was.slice(start, was.length - end).trim() ? was.length - start - end : 0;

  const kept = text.slice(0, start) + text.slice(text.length - end);
  const isText = /\p{L}|\S\s*\n\s*\S/u.test(kept) && /\S\s+\S/.test(text);
  const isLong = /\S\s*\n\s*\S/.test(was) || was.length > LONG_LINE;
  const isChanged = replaced === 0 || (isLong && kept.length >= was.length / 2);
  return isText && isChanged ? { start, end, replaced } : undefined;
}

/**
 * Makes the same change to the text that stands there now, and leaves all else in it. Null where the place is
 * gone. Where it was done already, as by the last run, the text stays as it is.
 */
export function repeatTextChange(text: string, change: TextChange, now: string): string | null {
  if (!now.trim()) return text;
  const { start, end, replaced } = change;
  const [before, after] = [text.slice(0, start), text.slice(text.length - end)];
  const added = text.slice(start, text.length - end);
  const isUnchanged = now.length === start + replaced + end && now.startsWith(before) && now.endsWith(after);
  if (isUnchanged) return text;
  // Above it may stand another date than then.
  const lines = [/[^\n]*\S\s*$/.exec(before)?.[0] ?? '', /^\s*\S[^\n]*/.exec(after)?.[0] ?? ''] as const;
  const around = [[before, after] as const, lines].map(
    ([left, right]) => [left.slice(-NEAR), right.slice(0, NEAR)] as const,
  );
  const isDone = around.some(([left, right]) =>
    oneLine(now)
      .split(oneLine(left + added + right).trim())
      .slice(1)
      .some((rest) => after || !/^[\p{L}\p{N}]/u.test(rest)),
  );
  if (isDone) return now;

  if (replaced === 0 && !after.trim()) {
    const gap = /\s*$/.exec(before)?.[0] + (/^\s*/.exec(added)?.[0] ?? '');
    return now.trimEnd() + gap + added.trimStart();
  }
  if (replaced === 0 && !before.trim()) {
    const gap = (/\s*$/.exec(added)?.[0] ?? '') + /^\s*/.exec(after)?.[0];
    return added.trimEnd() + gap + now.replace(/^\s*\n/, '');
  }
  for (const texts of around) {
    const [left, right] = texts.map(patternOf);
    const places = [...now.matchAll(new RegExp(`(${left || '^'})[^]{${replaced}}(?=${right || '$'})`, 'gu'))];
    const [place] = places;
    if (!place || places.length > 1) continue;
    const from = place.index + (place[1] ?? '').length;
    return now.slice(0, from) + added + now.slice(place.index + place[0].length);
  }
  return null;
}

/** A text on one line. Editors tell blanks and line breaks now so, now otherwise. */
const oneLine = (text: string) => text.replace(/\s+/g, ' ');
const patternOf = (text: string) => text.replace(/[$()*+./?[\\\]^{|}-]/g, '\\$&').replace(/\s+/g, '\\s+');
