// Where a page stands when it asks, and whether it still stands there when the answer comes.
import type { Off, ShellWindow } from '#shell/types/index.ts';
import type { Tab, Tabs } from '../tabs/contract.ts';
import { browserPermissionOrigin } from './registry.ts';

export interface SitePermissionContext {
  readonly owner: ShellWindow;
  readonly profile: string | null;
  /** The origin of the page's top document. */
  readonly top: string;
  /** It is the tab that its window shows, perhaps behind a popover. */
  readonly active: boolean;
  /** Its page itself is on the screen. */
  readonly presented: boolean;
  /** Of the window's tab area: moves with every change there. */
  readonly revision: number;
}

/** Where a tab's page stands. Undefined for one that gets no permission at all. */
export type GetContext = (tab: Tab) => SitePermissionContext | undefined;

/**
 * Where a page that asks for a permission stands. Never makes the tab's window the current one: pages in the background
 * ask, too.
 */
export function browserPermissionContext(
  tab: Tab,
  tabs: Pick<Tabs, 'isLive' | 'windowOf' | 'selectedIn' | 'getBrowserSurfaceCoordinator'>,
  profile: string | null,
): SitePermissionContext | undefined {
  const owner = tabs.windowOf(tab);
  if (!tabs.isLive(tab) || !tab.userVisible || tab.internalDocument || !owner || owner.state.closed)
    return undefined;
  const { nativePageId, mode, suspended, pending, revision } =
    tabs.getBrowserSurfaceCoordinator(owner).presentation;
  const hasArea = nativePageId === tab.id;
  return {
    owner,
    profile,
    top: pageOriginOf(tab),
    active: tabs.selectedIn(owner) === tab && (hasArea || pending !== null),
    presented: hasArea && mode === 'native' && !suspended,
    revision,
  };
}

export const pageOriginOf = (tab: Tab) => browserPermissionOrigin(tab.currentUrl);

export function isSamePlace(
  before: SitePermissionContext,
  now: SitePermissionContext | undefined,
): now is SitePermissionContext {
  return now?.owner === before.owner && now.profile === before.profile && now.top === before.top;
}

/**
 * Tells when the document that asked has been replaced, and not when a navigation begins: that may yet turn out to be a
 * download, which leaves the page where it is. For a frame's request every new document in the page counts, since the
 * engine doesn't say for sure which frame asked.
 */
export function onLeaving({ view }: Tab, isMainFrame: boolean | undefined, leave: () => void): Off {
  return view.on('committed', ({ mainFrame }) => {
    if (mainFrame || !isMainFrame) leave();
  });
}

/**
 * A signal for work on behalf of a document: it fires when that leaves, or its page or window closes. What is asked
 * `forNavigation` is void as soon as the next one begins.
 */
export function watchDocument(
  tab: Tab,
  isMainFrame: boolean | undefined,
  { forNavigation = false } = {},
): Disposable & { readonly signal: AbortSignal } {
  const ending = new AbortController();
  const end = () => ending.abort();
  const offs = [
    onLeaving(tab, isMainFrame, end),
    tab.view.on(
      'navigation-started',
      ({ mainFrame, inPage }) => forNavigation && mainFrame && !inPage && end(),
    ),
    tab.view.on('closed', end),
    tab.view.window.on('closed', end),
  ];
  return {
    signal: ending.signal,
    [Symbol.dispose]() {
      for (const off of offs) off();
    },
  };
}

/**
 * Makes a memory of what each page keeps until it navigates: its main frame, or with `anyFrame` one of its
 * frames.
 */
export function createVisitMemory<Value>({ anyFrame = false } = {}): (tab: Tab) => Map<string, Value> {
  const memories = new WeakMap<Tab, Map<string, Value>>();
  return (tab) => {
    const known = memories.get(tab);
    if (known) return known;
    const memory = new Map<string, Value>();
    memories.set(tab, memory);
    onLeaving(tab, !anyFrame, () => memory.clear());
    return memory;
  };
}

/** Lets identical requests share one answer while it is awaited. */
export function createSharedAnswers<Answer>(): (
  key: unknown[],
  ask: () => Promise<Answer>,
) => Promise<Answer> {
  const pending = new Map<string, Promise<Answer>>();
  return (parts, ask) => {
    const key = JSON.stringify(parts);
    const answer = pending.get(key) ?? ask().finally(() => pending.delete(key));
    pending.set(key, answer);
    return answer;
  };
}
