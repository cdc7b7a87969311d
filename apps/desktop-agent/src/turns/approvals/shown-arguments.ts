// The arguments of a call as a person reads them before allowing it.

import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import type { ShownField } from '#shared/turns/proposal.ts';

const LONGEST_LIST = 50;
const LONGEST_LINES = 60;
/** The form of an email's address, also with a name before it: "Ada <ada@example.com>". */
const ADDRESS = /^(?:[^<>@]*<)?[^\s<>@,;]+@[^\s<>@,;]+\.[^\s<>@,;]+>?$/;
const EMPTY = '(empty)';
/** Names of an argument that may be a time in seconds or milliseconds. */
const TIME =
  /(?:^| )(?:after|at|before|date|deadline|due|end|expires|since|start|time|timestamp|until|when)(?: |$)/i;
/** The form in which web APIs write a moment: with its distance from UTC. */
const MOMENT = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)$/;
const { format: formatTime } = new Intl.DateTimeFormat('en', { dateStyle: 'medium', timeStyle: 'short' });
/** The labels of arguments that name who gets something. Addresses in others may be removed, copied or only mentioned. */
const RECIPIENTS =
  /^(?:to|b?cc|recipients?|attendees?|guests?|invitees?|participants?)(?: (?:e ?mails?|address(?:es)?|recipients?))*$/i;

/**
 * All that the call sends, in plain view, also what it empties. `isWhole` is false when a value was too long to be
 * shown to its end. Within a record, a name that the call's schema doesn't know is data itself,
 * and shown letter by letter.
 */
export function shownArguments(
  body: unknown,
  schema?: JsonRecord,
): {
  readonly fields: readonly ShownField[];
  readonly isWhole: boolean;
} {
  let isWhole = true;
  const known = schema && new Set(declaredNames(schema));

  /** The first of very many, and how many more there are. */
  function shortened(items: readonly string[], most: number, separator: string): string {
    if (items.length <= most) return items.join(separator);
    isWhole = false;
    return [...items.slice(0, most), `and ${items.length - most} more`].join(separator);
  }

  /** Each value of a record on a line of its own, behind the way to it. */
  function linesOf(record: Record<string, unknown>, path: readonly string[] = []): string[] {
    return Object.entries(record).flatMap(([name, value]) => {
      const way = [...path, !known || known.has(name) ? argumentLabel(name) : name];
      if (isRecord(value) && Object.keys(value).length > 0) return linesOf(value, way);
      return value === undefined ? [] : [`${way.join(' › ')}: ${shown(value, name)}`];
    });
  }

  function shown(value: unknown, name = ''): string {
    if (Array.isArray(value) && value.length > 0) {
      const isPlain = !value.some((item) => typeof item === 'object' && item !== null);
      const items = value.map((item) => (isRecord(item) && linesOf(item).join(', ')) || shown(item));
      return shortened(items, LONGEST_LIST, isPlain ? ', ' : '\n');
    }
    if (isRecord(value)) return shortened(linesOf(value), LONGEST_LINES, '\n') || EMPTY;
    if (typeof value === 'boolean') return value ? 'Yes' : 'No';
    const text = String(value ?? '');
    if (/^1\d{9}(?:\d{3})?$/.test(text) && TIME.test(argumentLabel(name)))
      return `${text} (${formatTime(Number(text.padEnd(13, '0')))})`;
    const time = ownTime(text);
    if (time !== text) return `${text} (${time})`;
    return text.trim() ? text : EMPTY;
  }

  const sent = isRecord(body) ? body : { content: body ?? undefined };
  // What an app does unless it is told otherwise happens, too, such as mailing everybody, or ending what was repeated.
  const unsaid = Object.entries(membersOf(schema?.properties)).flatMap(([name, property]) => {
    const { default: value } = membersOf(property);
    return value && shown(value) !== EMPTY && !(name in sent) ? [[name, value] as const] : [];
  });
  const fields = [...Object.entries(sent), ...unsaid].flatMap(([name, value]) =>
    value === undefined ? [] : [{ label: argumentLabel(name), value: shown(value, name) }],
  );
  return { fields, isWhole };
}

/** All names that a schema declares, wherever in it they stand, behind references and alternatives too. */
function declaredNames(schema: unknown): string[] {
  if (Array.isArray(schema)) return schema.flatMap(declaredNames);
  if (!isRecord(schema)) return [];
  return [...Object.keys(membersOf(schema.properties)), ...Object.values(schema).flatMap(declaredNames)];
}

/** Every mail address in the arguments that name who gets something. */
export function recipientsOf(body: unknown): string[] {
  const found = new Set<string>();
  function look(value: unknown, isRecipient: boolean): void {
    if (isRecord(value)) {
      for (const [name, member] of Object.entries(value))
        look(member, isRecipient || RECIPIENTS.test(argumentLabel(name)));
    } else if (Array.isArray(value)) for (const item of value) look(item, isRecipient);
    else if (isRecipient) {
      // A name may have a comma of its own: "Lee, Kim <kim@example.com>".
      const parts = textOf(value)
        .split(/(?<=@[^\s<>@,;]+>?\s*)[,;]/)
        .flatMap((part) => (part.includes('<') ? part : part.split(/[,;]/)))
        .map((part) => part.trim());
      for (const part of parts) if (ADDRESS.test(part)) found.add(part);
    }
  }
  look(body, false);
  return [...found];
}

/** A moment as it is on the person's own clock. Any other text stays as it is. */
export function ownTime(text: string): string {
  const moment = MOMENT.test(text) ? Date.parse(text) : Number.NaN;
  return Number.isNaN(moment) ? text : formatTime(moment);
}

/** A name from a program in words: `startDate`, `start_date` and `start.date` are "Start date". */
export function argumentLabel(name: string): string {
  const text = name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[_./-]+/g, ' ')
    .toLowerCase();
  return text.charAt(0).toUpperCase() + text.slice(1);
}
