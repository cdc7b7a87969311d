// The tabs that a browser had open: read from the newest session file of a Chromium profile, which is a list of
// commands that tell how its windows and tabs changed.
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { OpenTab } from '#shared/browser-import/contract.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { hasUserInfo, LONGEST_ADDRESS, parseWebUrl } from '#shared/web/web-url.ts';
import { unlessMissing } from '../storage/unless-missing.ts';
import { readVisitedTitles } from './chromium.ts';
import { readImportFile } from './source-file.ts';

interface TabState {
  window: number | undefined;
  index: number;
  selected: number;
  pages: Map<number, { url: string; title: string }>;
}

const MAX_SESSION_BYTES = 64 * 1024 * 1024;
const MOST_TABS = 10_000;
const MOST_COMMANDS = 250_000;
/** Browsers keep some fifty. Each of them is moved when earlier ones go. */
const MOST_PAGES_OF_A_TAB = 1000;
const HEADER_BYTES = 8;
const BROWSER_WINDOW = 0;

const Command = {
  tabWindow: 0,
  tabIndex: 2,
  prunedFromBack: 5,
  navigation: 6,
  selectedNavigation: 7,
  windowType: 9,
  prunedFromFront: 11,
  tabClosed: 16,
  windowClosed: 17,
  pruned: 24,
  marker: 255,
} as const;

export async function readChromiumOpenTabs(profileFolder: string): Promise<OpenTab[]> {
  const names = (await unlessMissing(readdir(join(profileFolder, 'Sessions')))) ?? [];
  const [newest] = names
    .filter((name) => /^Session_\d+$/.test(name))
    .sort((one, other) => other.length - one.length || (one < other ? 1 : -1));
  const file = newest ? join(profileFolder, 'Sessions', newest) : join(profileFolder, 'Current Session');
  return withTitles(profileFolder, parseChromiumSession(await readImportFile(file, MAX_SESSION_BYTES)));
}

/** The browser adds a page's title to the file only now and then; its history has it at once. */
async function withTitles(profileFolder: string, tabs: OpenTab[]): Promise<OpenTab[]> {
  const isUntitled = ({ url, title }: OpenTab) => title === URL.parse(url)?.hostname;
  const untitled = tabs.filter(isUntitled).map(({ url }) => url);
  if (untitled.length === 0) return tabs;
  const titles = await readVisitedTitles(profileFolder, untitled).catch(() => new Map<string, string>());
  return normalizeOpenTabs(tabs.map((tab) => ({ ...tab, title: titles.get(tab.url) ?? tab.title })));
}

export function parseChromiumSession(bytes: Buffer): OpenTab[] {
  if (bytes.length < HEADER_BYTES || bytes.toString('latin1', 0, 4) !== 'SNSS') throw unsupported();
  const version = bytes.readInt32LE(4);
  if (version !== 1 && version !== 3) throw unsupported();

  const tabs = new Map<number, TabState>();
  const windowTypes = new Map<number, number>();
  const closedWindows = new Set<number>();
  let isComplete = version === 1;

  function tab(id: number): TabState {
    const known = tabs.get(id);
    if (known) return known;
    if (tabs.size >= MOST_TABS) throw unsupported();
    const created: TabState = { window: undefined, index: 0, selected: 0, pages: new Map() };
    tabs.set(id, created);
    return created;
  }

  for (const { id, payload } of readCommands(bytes)) {
    const number = (position: number) => readNumber(payload, position);
    if (id === Command.tabWindow) tab(number(4)).window = number(0);
    else if (id === Command.tabIndex) tab(number(0)).index = number(4);
    else if (id === Command.selectedNavigation) tab(number(0)).selected = number(4);
    else if (id === Command.windowType) windowTypes.set(number(0), number(4));
    else if (id === Command.tabClosed) tabs.delete(number(0));
    else if (id === Command.windowClosed) closedWindows.add(number(0));
    else if (id === Command.navigation) {
      const { tabId, index, page } = readNavigation(payload);
      const { pages } = tab(tabId);
      if (pages.size >= MOST_PAGES_OF_A_TAB) throw unsupported();
      pages.set(index, page);
    } else if (id === Command.prunedFromBack) {
      prune(tab(number(0)), number(4), Number.POSITIVE_INFINITY);
    } else if (id === Command.prunedFromFront) {
      pruneWithSelection(tab(number(0)), 0, number(4));
    } else if (id === Command.pruned) {
      pruneWithSelection(tab(number(0)), number(4), number(8));
    } else if (id === Command.marker) isComplete = true;
  }
  if (!isComplete) throw unsupported();

  const open = [...tabs.values()].filter(
    ({ window }) =>
      window !== undefined &&
      !closedWindows.has(window) &&
      (windowTypes.get(window) ?? BROWSER_WINDOW) === BROWSER_WINDOW,
  );
  open.sort((one, other) => one.window! - other.window! || one.index - other.index);
  return normalizeOpenTabs(open.map(shownPage));
}

/** Each web address once, without those that carry a login. */
export function normalizeOpenTabs(candidates: unknown): OpenTab[] {
  if (!Array.isArray(candidates)) throw unsupported();
  const tabs = new Map<string, OpenTab>();
  for (const candidate of candidates) {
    const { url: address, title } = membersOf(candidate);
    const url = typeof address === 'string' && address.length <= LONGEST_ADDRESS && parseWebUrl(address);
    if (!url || hasUserInfo(url) || tabs.has(url.href)) continue;
    tabs.set(url.href, { url: url.href, title: (textOf(title) || url.hostname).slice(0, 160) });
  }
  return [...tabs.values()];
}

function* readCommands(bytes: Buffer): Generator<{ id: number; payload: Buffer }> {
  let count = 0;
  for (let position = HEADER_BYTES; position < bytes.length; ) {
    if (++count > MOST_COMMANDS || bytes.length - position < 3) throw unsupported();
    const size = bytes.readUInt16LE(position);
    const end = position + 2 + size;
    if (size === 0 || end > bytes.length) throw unsupported();
    yield { id: bytes[position + 2]!, payload: bytes.subarray(position + 3, end) };
    position = end;
  }
}

function readNavigation(payload: Buffer) {
  if (readNumber(payload, 0) !== payload.length - 4) throw unsupported();
  const url = readText(payload, 12, 1);
  const title = readText(payload, url.next, 2);
  return {
    tabId: readNumber(payload, 4),
    index: readNumber(payload, 8),
    page: { url: url.bytes.toString('utf8'), title: title.bytes.toString('utf16le') },
  };
}

/** A length, that many units, and filler up to the next multiple of four bytes. */
function readText(payload: Buffer, position: number, unitBytes: number): { bytes: Buffer; next: number } {
  const length = readNumber(payload, position) * unitBytes;
  const start = position + 4;
  if (length < 0 || start + length > payload.length) throw unsupported();
  return { bytes: payload.subarray(start, start + length), next: start + Math.ceil(length / 4) * 4 };
}

function readNumber(payload: Buffer, position: number): number {
  if (position + 4 > payload.length) throw unsupported();
  return payload.readInt32LE(position);
}

/** Takes pages out of a tab's history; later ones move up. */
function prune(tab: TabState, start: number, count: number): void {
  if (start < 0 || count <= 0) throw unsupported();
  const kept = [...tab.pages].filter(([index]) => index < start || index >= start + count);
  tab.pages = new Map(kept.map(([index, page]) => [index < start ? index : index - count, page]));
}

function pruneWithSelection(tab: TabState, start: number, count: number): void {
  prune(tab, start, count);
  if (tab.selected < start) return;
  tab.selected = tab.selected < start + count ? start - 1 : tab.selected - count;
}

/** The selected page or, where the file leaves it out, its nearest neighbour. */
function shownPage({ pages, selected }: TabState) {
  const indexes = [...pages.keys()].sort((one, other) => one - other);
  return pages.get(indexes.find((index) => index >= selected) ?? indexes.at(-1) ?? -1);
}

const unsupported = () => new Error('Unsupported or incomplete browser session.');
