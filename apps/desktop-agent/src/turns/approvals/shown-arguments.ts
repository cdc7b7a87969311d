// The arguments of a call as a person reads them before allowing it.
import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';

export interface ShownArgument {
  readonly label: string;
  readonly value: string;
}

const LONGEST_LIST = 50;
const LONGEST_LINES = 60;
const ADDRESS = /^(?:[^<>@,;]*<)?[^\s<>@,;]+@[^\s<>@,;]+\.[^\s<>@,;]+>?$/;
/** Who it is from is nobody who gets it. */
const SENDERS = /^(?:from|sender|reply_?to|account)/i;

/** What the call says and to whom, in plain view. `isWhole` is false when a value was too long to be shown to its end. */
export function shownArguments(body: unknown): {
  readonly fields: readonly ShownArgument[];
  readonly isWhole: boolean;
} {
  let isWhole = true;

  /** The first of very many, and how many more there are. */
  function shortened(items: readonly string[], most: number, separator: string): string {
    if (items.length <= most) return items.join(separator);
    isWhole = false;
    return [...items.slice(0, most), `and ${items.length - most} more`].join(separator);
  }

  /** Each value of a record on a line of its own, behind the way to it. */
  function linesOf(record: Record<string, unknown>, path: readonly string[] = []): string[] {
    return Object.entries(record).flatMap(([name, value]) => {
      const way = [...path, argumentLabel(name)];
      if (isRecord(value)) return linesOf(value, way);
      const text = shown(value);
      return text ? [`${way.join(' › ')}: ${text}`] : [];
    });
  }

  function shown(value: unknown): string {
    if (Array.isArray(value)) {
      const isPlain = !value.some((item) => typeof item === 'object' && item !== null);
      const items = value.map((item) => (isRecord(item) ? linesOf(item).join(', ') : shown(item)));
      return shortened(items.filter(Boolean), LONGEST_LIST, isPlain ? ', ' : '\n');
    }
    if (isRecord(value)) return shortened(linesOf(value), LONGEST_LINES, '\n');
    return value === null || value === undefined ? '' : String(value);
  }

  const fields = Object.entries(membersOf(body)).flatMap(([name, value]) => {
    const text = shown(value);
    return text ? [{ label: argumentLabel(name), value: text }] : [];
  });
  return { fields, isWhole };
}

/** Every mail address that the call names outside its texts, but for the sender's. */
export function recipientsOf(body: unknown): string[] {
  const found = new Set<string>();
  function look(value: unknown): void {
    if (isRecord(value)) {
      for (const [name, member] of Object.entries(value)) if (!SENDERS.test(name)) look(member);
    } else if (Array.isArray(value)) listOf(value).forEach(look);
    else {
      const parts = textOf(value)
        .split(/[,;]/)
        .map((part) => part.trim())
        .filter(Boolean);
      if (parts.every((part) => ADDRESS.test(part))) for (const part of parts) found.add(part);
    }
  }
  look(body);
  return [...found];
}

/** A name from a program in words: `startDate` and `start_date` are "Start date". */
export function argumentLabel(name: string): string {
  const text = name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[_-]+/g, ' ')
    .toLowerCase();
  return text.charAt(0).toUpperCase() + text.slice(1);
}
