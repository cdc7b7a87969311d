import type { FindOptions, FindResult, Frame } from '../types/index.ts';
import { createFrameFind, type FrameFind } from './find.in-page.ts';
import type { LiveView } from './live-view.ts';

export interface Find {
  find(text: string, options?: FindOptions): Promise<FindResult>;
  stopFind(): Promise<void>;
}

interface Wanted {
  readonly text: string;
  readonly within: string;
}

interface FrameMatches {
  readonly frame: Frame;
  readonly matches: number;
  /** The next one from where the person reads. */
  readonly next: number;
  readonly isPdf: boolean;
}

/**
 * The search in a page. The engine has none for such views: each frame marks its own matches, and the counting is done
 * here.
 */
export function createFind(live: LiveView): Find {
  let found: readonly FrameMatches[] = [];
  let last: FindResult = { requestId: 0, matches: 0, activeMatch: 0, hasPdf: false };
  let lastText = '';
  let latest = { text: '', isOver: Promise.resolve() };

  /** Searches the page for a text. A step goes on from the match that may still be looked for. */
  async function find(text: string, options: FindOptions = {}): Promise<FindResult> {
    const before = latest;
    const { promise: isOver, resolve } = Promise.withResolvers<void>();
    latest = { text, isOver };
    try {
      if (options.next && text === before.text) await before.isOver;
      return latest.text === text ? await search(text, options) : last;
    } finally {
      resolve();
    }
  }

  async function search(
    text: string,
    { forward = true, next = false, within = '' }: FindOptions,
  ): Promise<FindResult> {
    const requestId = last.requestId + 1;
    last = { ...last, requestId };
    if (text === '') {
      await stopFind();
      return last;
    }
    const previous = next && text === lastText ? last.activeMatch : 0;
    const isWanted = () => last.requestId === requestId;
    const pages = live.frames.all.filter((frame) => !isPdfViewer(frame));
    const frames = await Promise.all(pages.map((frame) => searchFrame(frame, { text, within }, isWanted)));
    if (!isWanted()) return last;
    found = frames;
    lastText = text;
    const matches = found.reduce((sum, frame) => sum + frame.matches, 0);
    const hasPdf = found.some((frame) => frame.isPdf);
    last = {
      requestId,
      matches,
      activeMatch: previous === 0 ? firstShown() : step(previous, matches, forward),
      hasPdf,
    };
    await activate(last.activeMatch);
    live.events.emit('found-in-page', last);
    return last;
  }

  /** Where a new search begins: in the first frame that has any match. */
  function firstShown(): number {
    const first = found.find(({ matches }) => matches > 0);
    return first ? first.next + 1 : 0;
  }

  async function activate(ordinal: number): Promise<void> {
    let before = 0;
    const work = found.map(({ frame, matches }) => {
      const index = ordinal - 1 - before;
      before += matches;
      return inFrame(frame, showMatch, index >= 0 && index < matches ? index : -1);
    });
    await Promise.all(work);
  }

  async function stopFind(): Promise<void> {
    const searched = found;
    found = [];
    lastText = '';
    latest = { ...latest, text: '' };
    last = { ...last, matches: 0, activeMatch: 0, hasPdf: false };
    await Promise.all(searched.map(({ frame }) => inFrame(frame, clearMatches)));
  }

  return { find, stopFind };
}

/**
 * Whether a frame is of the engine's own viewer of PDFs, whose frames hold buttons and the file's name, and the
 * document only as a picture.
 */
export function isPdfViewer({ url }: Frame): boolean {
  return url.startsWith('chrome-extension:');
}

/** Goes round in both directions. */
function step(previous: number, matches: number, forward: boolean): number {
  if (matches === 0) return 0;
  return forward ? (previous % matches) + 1 : ((previous - 2 + matches) % matches) + 1;
}

async function searchFrame(frame: Frame, wanted: Wanted, isWanted: () => boolean): Promise<FrameMatches> {
  await inFrame(frame, createFrameFind);
  // Reading a long page takes longer than typing the next letter.
  const seen = isWanted() ? await inFrame(frame, searchText, wanted) : undefined;
  return { frame, matches: 0, next: 0, isPdf: false, ...seen };
}

/** How long a search may take: long pages take a while on a slow machine. */
const SEARCH_LIMIT_MS = 10_000;

/** Runs a part of the search in a frame. One that is gone or hangs has no matches. */
function inFrame<Args extends unknown[], Result>(
  frame: Frame,
  script: (...args: Args) => Result,
  ...args: Args
): Promise<Awaited<Result> | undefined> {
  return frame.call(script, args, { timeoutMs: SEARCH_LIMIT_MS }).catch(() => undefined);
}

/** Searches a frame for the text. This and what follows run in the page. */
function searchText({ text, within }: Wanted): Omit<FrameMatches, 'frame'> {
  const { shellFind } = window as unknown as { shellFind: FrameFind };
  return { ...shellFind.search(text, within), isPdf: document.contentType === 'application/pdf' };
}

function showMatch(index: number): void {
  (window as unknown as { shellFind: FrameFind }).shellFind.activate(index);
}

function clearMatches(): void {
  (window as unknown as { shellFind?: FrameFind }).shellFind?.clear();
}
