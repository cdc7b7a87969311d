import type { Frame, Page, selectors } from 'playwright-core';

import { isSecretField } from '#shared/browser/sensitive-fields.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { indentationOf, isFieldRole, parseSnapshotLine } from './snapshot-text.ts';
import {
  type Editor,
  type FormReading,
  type FrameSurroundings,
  type LeftField,
  type MenuPlace,
  readSurroundings,
} from './surroundings.in-page.ts';

/** What a snapshot leaves out of a page: which document it is, its forms, and what has no name. */
export interface Surroundings {
  readonly document: number;
  readonly place: string;
  /** The address of each frame, by how the references of its elements begin. */
  readonly frames: Readonly<Record<string, string>>;
  readonly forms: readonly FormReading[];
  readonly menus: readonly MenuPlace[];
  readonly left: readonly LeftField[];
  /** The fields for files. */
  readonly files: readonly string[];
  /**
   * The snapshot with a line for everything that can be pressed and has no text, and with every editor as a field. It has
   * none for passwords, so that no task can name their fields.
   */
  readonly snapshot: string;
}

const ENGINE = 'orvanta-surroundings';
const READ_TIMEOUT_MS = 3000;

/**
 * Lets the library run the reading. Only its own selector engines run where it keeps the numbers of the elements, so the
 * reading is one, and its answer the text of an element that it makes. To be called before the browser is attached.
 */
export async function offerSurroundings(library: typeof selectors): Promise<void> {
  const content = `({
    queryAll() {
      const answer = document.createElement('p');
      answer.textContent = JSON.stringify((${readSurroundings})(${isSecretField}));
      return [answer];
    },
    query() { return this.queryAll()[0]; },
  })`;
  // It stays for as long as the process, also when the browser is attached anew.
  await library.register(ENGINE, { content }, { contentScript: true }).catch((error: Error) => {
    if (!error.message.includes('already')) throw error;
  });
}

/** Reads the frames of which the snapshot shows something. One that doesn't answer is left out. */
export async function collectSurroundings(page: Page, snapshot: string): Promise<Surroundings> {
  const hasFrames = /\[ref=f\d+e/.test(snapshot);
  const frames = hasFrames ? page.frames().filter((frame) => frame.url()) : [page.mainFrame()];
  const [main, ...others] = await Promise.all(frames.map(readFrame));
  const read = [main, ...others].filter((reading) => reading !== null && reading !== undefined);
  return {
    document: main?.document ?? 0,
    place: main?.place ?? '',
    frames: Object.fromEntries(read.map(({ prefix, url }) => [prefix, url])),
    forms: read.flatMap(({ forms }) => forms),
    menus: read.flatMap(({ menus }) => menus),
    left: read.flatMap(({ left }) => left),
    files: read.flatMap(({ files }) => files),
    snapshot: completed(snapshot, read),
  };
}

function readFrame(frame: Frame): Promise<FrameSurroundings | null> {
  const read = async () => {
    const text = await frame.locator(`${ENGINE}=all`).textContent({ timeout: READ_TIMEOUT_MS });
    return JSON.parse(text ?? 'null') as FrameSurroundings | null;
  };
  return readBrowserContext(() => read().catch(() => null), { timeoutMs: READ_TIMEOUT_MS });
}

/** Adds what has no line under the nearest element that has one, in the order of the document. */
function completed(snapshot: string, frames: readonly FrameSurroundings[]): string {
  const lines = snapshot.split('\n').map((text) => ({ text, depth: indentationOf(text) }));
  const known = new Map(lines.map((line) => [parseSnapshotLine(line.text)?.reference, line]));
  const firstKnown = (references: readonly string[]) =>
    references.map((reference) => known.get(reference)).find((line) => line !== undefined);

  function endOf(start: number): number {
    const depth = lines[start]!.depth;
    const end = lines.findIndex((line, index) => index > start && line.depth <= depth);
    return end < 0 ? lines.length : end;
  }

  function placeUnder(parent: Line, before: readonly string[]): number {
    const start = lines.indexOf(parent);
    const end = endOf(start);
    const previous = before
      .map((reference) => lines.indexOf(known.get(reference)!))
      .find((index) => index > start && index < end);
    if (previous === undefined) return start + 1;
    const sibling = lines.findLastIndex(
      ({ depth }, index) => index <= previous && depth === parent.depth + 2,
    );
    return endOf(sibling);
  }

  /**
   * Shows an editor as a field in the snapshot. That leaves out what holds just one paragraph, and calls
   * others by the role of a text.
   */
  function showAsField({ reference, label, inside, before, within }: Editor): void {
    const own = known.get(reference);
    const node = own && parseSnapshotLine(own.text);
    if (node && isFieldRole(node.role)) return;
    const told = `- textbox${label && ` ${JSON.stringify(label)}`}`;
    if (own) {
      const text = own.text.endsWith(':') || !node?.text ? '' : ` ${JSON.stringify(node.text)}`;
      const isOpen = own.text.endsWith(':') || text;
      const active = own.text.includes(' [active]') ? ' [active]' : '';
      own.text = `${' '.repeat(own.depth)}${told}${active} [ref=${reference}]${isOpen ? ':' : ''}${text}`;
      return;
    }
    const child = firstKnown(inside);
    const parent = firstKnown(within);
    if (!child && !parent) return;
    const depth = child?.depth ?? parent!.depth + 2;
    const line = { text: `${' '.repeat(depth)}${told} [ref=${reference}]${child ? ':' : ''}`, depth };
    if (child) {
      const start = lines.indexOf(child);
      for (const inner of lines.slice(start, endOf(start))) {
        inner.text = `  ${inner.text}`;
        inner.depth += 2;
      }
      lines.splice(start, 0, line);
    } else {
      lines.splice(placeUnder(parent!, before), 0, line);
      if (parent!.text.endsWith(']')) parent!.text += ':';
    }
    known.set(reference, line);
  }

  for (const editor of frames.flatMap(({ editors }) => editors)) showAsField(editor);
  for (const { reference, looks, before, within } of frames.flatMap(({ unnamed }) => unnamed)) {
    const own = known.get(reference);
    const parent = firstKnown(within);
    if (own) {
      const at = lines.indexOf(own);
      const isBare = !parseSnapshotLine(own.text)?.text && endOf(at) === at + 1;
      if (isBare) lines.splice(at + 1, 0, looksLine(own, looks));
    } else if (parent) {
      const depth = parent.depth + 2;
      const line = { text: `${' '.repeat(depth)}- generic [ref=${reference}]`, depth };
      lines.splice(placeUnder(parent, before), 0, line, looksLine(line, looks));
      known.set(reference, line);
      if (parent.text.endsWith(']')) parent.text += ':';
    }
  }
  for (const reference of frames.flatMap(({ lists }) => lists)) {
    const own = known.get(reference);
    if (own) own.text = own.text.replace(/^(\s*- '?)listbox\b/, '$1combobox');
  }
  for (const reference of frames.flatMap(({ passwords }) => passwords)) {
    const at = lines.indexOf(known.get(reference)!);
    if (at >= 0) lines.splice(at, endOf(at) - at);
  }
  return lines.map(({ text }) => text).join('\n');
}

interface Line {
  text: string;
  depth: number;
}

/**
 * The line that says what an element without a name looks like. Written like the address of a link, so that
 * nobody takes it for the element's name.
 */
function looksLine(of: Line, looks: string): Line {
  if (of.text.endsWith(']')) of.text += ':';
  return { text: `${' '.repeat(of.depth + 2)}- /unnamed: ${looks}`, depth: of.depth + 2 };
}
