import type { changeBetween } from '../../closing/unsent-text.in-page.ts';

/**
 * A change of a text: it has taken the place of what stood between these two letters. All the rest keeps its formats.
 */
export interface TextChange {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** Compares what the person wrote with what stands there now. Runs in websites as source text. */
export function createTextComparison(findChange: typeof changeBetween) {
  /** A time of the clock or the calendar. */
  const TIME = /\d[:/-]\d|\d\.\d+\.\d|\b20\d\d\b/;
  const LONGEST_TIME = 60;
  const BESIDE_TIME = 5;

  /** The changes that lead from one text to the other, divided by the lines that are still there. */
  function changesFrom(before: string, now: string): readonly TextChange[] {
    const changes: TextChange[] = [];
    const lines = `\n${now}\n`;
    let [kept, keptNow] = [0, 0];
    function add(until: number, untilNow: number): void {
      const [old, fresh] = [before.slice(kept, until), now.slice(keptNow, untilNow)];
      const { start, end } = findChange(old, fresh);
      if (old !== fresh)
        changes.push({ start: kept + start, end: until - end, text: fresh.slice(start, fresh.length - end) });
    }
    let at = 0;
    for (const line of before.split('\n')) {
      const atNow = line.trim() ? lines.indexOf(`\n${line}\n`, keptNow && keptNow + 1) : -1;
      if (atNow >= 0) {
        add(at, atNow);
        [kept, keptNow] = [at + line.length, atNow + line.length];
      }
      at += line.length + 1;
    }
    add(before.length, now.length);
    return changes;
  }

  /** Makes the person's own changes in a text that has others by now. */
  function moveTo(now: string, own: readonly TextChange[], others: readonly TextChange[]): string {
    return own.reduceRight((all, { start, end, text }) => {
      const moved = others
        .filter((other) => other.end < start)
        .reduce((sum, other) => sum + other.text.length - (other.end - other.start), 0);
      return `${all.slice(0, start + moved)}${text}${all.slice(end + moved)}`;
    }, now);
  }

  /** Adds the person's own lines at the end of a text that has changed in the same places. */
  function addLines(now: string, before: string, value: string): string {
    const known = `${before}\n${now}`.split('\n').map((line) => line.trim());
    const own = value.split('\n').filter((line) => !line.trim() || !known.includes(line.trim()));
    return own.some((line) => line.trim()) ? `${now.trimEnd()}\n${own.join('\n').trim()}` : now;
  }

  /** Whether a text only had something added, as since the site's own draft, which may be a little older. */
  function isWithin(text: string, now: string): boolean {
    const { start, end } = findChange(text, now);
    return start + end === text.length;
  }

  /**
   * Whether two texts differ in a time alone. Many pages suggest the present one, alone or in a quote:
   * another one whenever they load.
   */
  function differsInTime(before: string, now: string): boolean {
    const { start, end } = findChange(before, now);
    return [before, now].every((text) => {
      const passage = text.slice(
        Math.max(start - BESIDE_TIME, 0),
        text.length - Math.max(end - BESIDE_TIME, 0),
      );
      return passage.length <= LONGEST_TIME && TIME.test(passage);
    });
  }

  return { changesFrom, moveTo, addLines, isWithin, differsInTime };
}

export type TextComparison = ReturnType<typeof createTextComparison>;
