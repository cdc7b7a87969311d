/** How a snapshot names an element: "e" and digits, after "f" and digits in a frame. */
export const REFERENCE_PATTERN = '^(f\\d+)?e\\d+$';

/** A line of an accessibility snapshot that describes a node. */
export interface SnapshotNode {
  readonly role: string;
  readonly reference: string | null;
  /** Its name or else its inline text, which of a field is what it holds. */
  readonly text: string | null;
  /** What the page calls it. */
  readonly name: string | null;
  /** What stands in it, on the same line. */
  readonly held: string | null;
}

const NODE = /^(\w+)(?: ("(?:[^"\\]|\\.)*"))?((?: \[[^\]]*\])*)(?:: (.*))?/;
const FIELD_ROLES = new Set([
  'textbox',
  'searchbox',
  'combobox',
  'checkbox',
  'radio',
  'spinbutton',
  'slider',
]);

export const isFieldRole = (role: string): boolean => FIELD_ROLES.has(role);

export const indentationOf = (line: string): number => line.length - line.trimStart().length;

/** The signs of a font that draws a page's icons. Elsewhere they show as empty boxes. */
const ICONS = /(?: \p{Co}+)+(?=["']|$)|(?<![^\s"'])\p{Co}+ ?|\p{Co}+/gu;

/** A snapshot without the icons in its names and texts. What had no other text has none then. */
export const withoutIcons = (snapshot: string): string =>
  snapshot
    .split('\n')
    .flatMap((line) => {
      const words = line.replace(ICONS, '');
      if (words === line) return line;
      if (/^\s*- text:\s*(?:["']\s*["'])?$/.test(words)) return [];
      return words.replace(/^(\s*- '?\w+) ""/, '$1').replace(/\]: *(?:""|'')?$/, ']');
    })
    .join('\n');

/** A snapshot without what says nothing of a control itself: the focus, and numbers that a neighbour may change. */
export const withoutMarks = (snapshot: string): string =>
  snapshot.replace(/ \[(?:ref=\w+|active|focused|cursor=\w+)\]/g, '');

/**
 * An element as a line of a snapshot describes it; null for any other line. A reference is taken only from its own
 * place: a page may write one into any text.
 */
export function parseSnapshotLine(line: string): SnapshotNode | null {
  const { role, name, attributes, inline } = partsOf(line);
  if (!role) return null;
  const reference = /\[ref=((?:f\d+)?e\d+)\]/.exec(attributes)?.[1] ?? null;
  const [named = null, held = null] = [name, inline].map((written) => written && decoded(written));
  return { role, reference, text: named ?? held, name: named, held };
}

function partsOf(line: string) {
  const item = /^\s*- (.*)/.exec(line)?.[1] ?? '';
  // A node whose name holds a colon or the like stands in single quotes.
  const unquoted = item.replace(/^'((?:[^']|'')*)'/, (_, node: string) => node.replaceAll("''", "'"));
  const [, role, name, attributes = '', inline] = NODE.exec(unquoted) ?? [];
  return { role, name, attributes, inline };
}

export function snapshotNodes(snapshot: string): SnapshotNode[] {
  return snapshot.split('\n').flatMap((line) => parseSnapshotLine(line) ?? []);
}

export function findNode(snapshot: string, reference: string | undefined): SnapshotNode | undefined {
  return snapshotNodes(snapshot).find((node) => node.reference === reference);
}

/** What an element lies in, the nearest first. */
export function referencesAround(snapshot: string, reference: string): string[] {
  const lines = snapshot.split('\n');
  const own = lines.findIndex((line) => parseSnapshotLine(line)?.reference === reference);
  let depth = indentationOf(lines[own] ?? '');
  return lines
    .slice(0, Math.max(0, own))
    .toReversed()
    .flatMap((line) => {
      if (indentationOf(line) >= depth) return [];
      depth = indentationOf(line);
      return parseSnapshotLine(line)?.reference ?? [];
    });
}

/** How the references of all elements in the same frame begin: "f2", or "" in the page itself. */
export const frameOf = (reference: string): string => /^f\d+/.exec(reference)?.[0] ?? '';

/** The element that has the focus, unless that is the whole page. */
export function focusedReference(snapshot: string): string | null {
  const isFocused = (line: string) =>
    indentationOf(line) > 0 && partsOf(line).attributes.includes('[active]');
  return parseSnapshotLine(snapshot.split('\n').findLast(isFocused) ?? '')?.reference ?? null;
}

/** The snapshot as if this element had the focus, or only the page itself. */
export function withFocusOn(snapshot: string, reference: string | null): string {
  const focus = (line: string) => line.replace(' [ref=', ' [active] [ref=');
  const isMeant = (line: string) => reference !== null && parseSnapshotLine(line)?.reference === reference;
  return withoutFocus(snapshot)
    .split('\n')
    .map((line) => (isMeant(line) ? focus(line) : line))
    .join('\n');
}

/** Whether somebody has pressed or chosen it, and it stays so. */
export const isChosen = (line: string): boolean =>
  / \[(?:pressed|selected|checked)\]/.test(partsOf(line).attributes ?? '');

/** Whether the pointer turns into a hand over it. */
export const isForPointer = (line: string): boolean =>
  partsOf(line).attributes?.includes('[cursor=pointer]') === true;

/** Whether it shows what opens from it, such as its menu. */
export const isOpen = (line: string): boolean => partsOf(line).attributes?.includes('[expanded]') === true;

/** Whether nobody can use an element now: it is disabled, or no longer there. */
export function isOutOfUse(snapshot: string, reference: string): boolean {
  const line = snapshot.split('\n').find((one) => parseSnapshotLine(one)?.reference === reference);
  return !line || partsOf(line).attributes.includes('[disabled]');
}

/** A snapshot without the focus, which the person moves by any click. */
export const withoutFocus = (snapshot: string): string => snapshot.replace(/ \[(?:active|focused)\]/g, '');

/** The lines of an element and of all that is in it. */
export function linesOfElement(snapshot: string, reference: string): string[] {
  const lines = snapshot.split('\n');
  const at = lines.findIndex((line) => parseSnapshotLine(line)?.reference === reference);
  const depth = indentationOf(lines[at] ?? '');
  const after = lines.slice(at + 1);
  const end = after.findIndex((line) => indentationOf(line) <= depth);
  return at < 0 ? [] : [lines[at]!, ...(end < 0 ? after : after.slice(0, end))];
}

/** Whether an element says by a name, or by what it holds, what it is. */
export const isNamed = (snapshot: string, reference: string): boolean =>
  linesOfElement(snapshot, reference).some((line) => Boolean(parseSnapshotLine(line)?.text?.trim()));

function decoded(written: string): string {
  if (!written.startsWith('"')) return written;
  try {
    return String(JSON.parse(written));
  } catch {
    return written;
  }
}
