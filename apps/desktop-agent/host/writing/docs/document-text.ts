// What a document says, from its own export, and what a paste has made of it.
import { collapseGoogleDocWhitespace } from '#shared/integrations/google-docs-url.ts';
import type { PageView } from '#shell/types/index.ts';
import { lineEndings } from './clipboard-guard.ts';

const MAX_EXPORT_CHARS = 2_000_000;
const FETCH_TIMEOUT_MS = 8_000;
const VERIFY_GAP_MS = 1_500;
const FIRST_VERIFY_DELAY_MS = 300;
const VERIFY_ATTEMPTS = 3;
const MAX_OCCURRENCES = 200;
/**
 * The beginning of a web page. A throttled or signed-out request is answered with one, as if it had gone
 * well.
 */
const WEB_PAGE = /^\s*<\s*(?:!doctype|html|head|body)\b/i;
const INVISIBLE = /[\u200b-\u200d\u2060\ufeff]/g;

export type Verdict = 'applied' | 'unchanged' | 'deleted' | 'different';
export type Judge = (before: string, after: string) => Verdict;

export type ExportRead =
  | { readonly state: 'ok'; readonly text: string }
  /** `busy`: worth another try. */
  | { readonly state: 'busy' | 'unavailable' };

/** Fetches a document's text with the cookies of the page's own partition, as the person who is signed in there. */
export type FetchExport = (
  view: PageView,
  url: string,
  signal: AbortSignal,
) => Promise<{ readonly status: number; readonly body: Uint8Array }>;

/** The form in which texts are compared: how white space is made up counts for nothing, nor do invisible marks. */
export function compare(text: string): string {
  return collapseGoogleDocWhitespace(lineEndings(text).replace(INVISIBLE, ''));
}

/** The selected text. The editor ends some copies with a line break that is no part of the selection. */
export function selectionText(copied: string): string {
  return lineEndings(copied).replace(/\n$/, '');
}

/** What became of a text that was to be replaced. */
export function judgeReplacement(replaced: string, replacement: string): Judge {
  const [old, fresh] = [compare(replaced), compare(replacement)];
  return (exportBefore, exportAfter) => {
    const [before, after] = [compare(exportBefore), compare(exportAfter)];
    if (before === after) return 'unchanged';
    const places = placesOf(old, before);
    // The export words the text otherwise. The new one counts only if it wasn't there already.
    if (places.length === 0)
      return placesOf(fresh, after).length > placesOf(fresh, before).length ? 'applied' : 'different';
    const becomes = (text: string) =>
      places.some(
        (at) =>
          collapseGoogleDocWhitespace(before.slice(0, at) + text + before.slice(at + old.length)) === after,
      );
    if (becomes(fresh)) return 'applied';
    return becomes('') ? 'deleted' : 'different';
  };
}

function placesOf(text: string, whole: string): number[] {
  const places: number[] = [];
  if (!text) return places;
  for (
    let at = whole.indexOf(text);
    at >= 0 && places.length < MAX_OCCURRENCES;
    at = whole.indexOf(text, at + 1)
  )
    places.push(at);
  return places;
}

export function judgeInsertion(inserted: string): Judge {
  return (exportBefore, exportAfter) => {
    const [before, after] = [compare(exportBefore), compare(exportAfter)];
    if (before === after) return 'unchanged';
    let start = 0;
    while (start < before.length && before[start] === after[start]) start += 1;
    let end = 0;
    while (end < before.length - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
    if (start + end < before.length) return 'deleted';
    const added = after.slice(start, after.length - end).trim();
    return added && added === compare(inserted) ? 'applied' : 'different';
  };
}

export function createDocumentReader(fetchExport: FetchExport, sleep: (ms: number) => Promise<unknown>) {
  async function readOnce(view: PageView, binding: string): Promise<ExportRead> {
    try {
      const { status, body } = await fetchExport(view, binding, AbortSignal.timeout(FETCH_TIMEOUT_MS));
      if (status !== 200) return { state: status === 429 ? 'busy' : 'unavailable' };
      // Takes a byte order mark off.
      const text = new TextDecoder().decode(body);
      if (text.length > MAX_EXPORT_CHARS) return { state: 'unavailable' };
      return WEB_PAGE.test(text.slice(0, 500)) ? { state: 'busy' } : { state: 'ok', text: lineEndings(text) };
    } catch {
      return { state: 'unavailable' };
    }
  }

  async function read(view: PageView, binding: string): Promise<string | undefined> {
    let found = await readOnce(view, binding);
    if (found.state === 'busy') {
      await sleep(VERIFY_GAP_MS);
      found = await readOnce(view, binding);
    }
    return found.state === 'ok' ? found.text : undefined;
  }

  /** Reads the document several times after a change, which the service takes a moment to notice. */
  async function* readAfterChange(view: PageView, binding: string): AsyncGenerator<string | undefined> {
    for (let attempt = 0; attempt < VERIFY_ATTEMPTS; attempt++) {
      await sleep(attempt === 0 ? FIRST_VERIFY_DELAY_MS : VERIFY_GAP_MS);
      const found = await readOnce(view, binding);
      yield found.state === 'ok' ? found.text : undefined;
    }
  }

  async function verify(
    view: PageView,
    binding: string,
    before: string,
    judge: Judge,
  ): Promise<{ readonly verdict: Verdict; readonly after?: string }> {
    const seen: (Verdict | 'unreadable')[] = [];
    for await (const after of readAfterChange(view, binding)) {
      const verdict = after === undefined ? 'unreadable' : judge(before, after);
      if (verdict === 'applied' && after !== undefined) return { verdict, after };
      seen.push(verdict);
    }
    const last = seen.findLast((verdict) => verdict !== 'unreadable');
    const isDeleted = seen.slice(-2).every((verdict) => verdict === 'deleted');
    if (last === 'unchanged' || (last === 'deleted' && isDeleted)) return { verdict: last };
    return { verdict: 'different' };
  }

  /** Whether an undo has brought the document back to this, in the form for comparing. */
  async function becomes(view: PageView, binding: string, expected: string): Promise<boolean> {
    for await (const text of readAfterChange(view, binding))
      if (text !== undefined && compare(text) === expected) return true;
    return false;
  }

  return Object.freeze({ read, verify, becomes });
}
