// The small card under the site information button. It is a view of its own, because nothing of the UI can lie above a
// page, and is about one page: its buttons act on that page or not at all.
import { isOneOf, listOf, matches, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { MethodArgument } from '#shared/contracts/host.ts';
import type { CookieCard, CookieCardAnchor } from '#shared/privacy/contract.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Bounds, PageView, ShellWindow } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import { createOverlayViews, type OverlayParts, tellMoved } from '../../page-tools/contract.ts';
import type { Tab, TabListener } from '../../tabs/contract.ts';
import {
  type CookieToastAction,
  type CookieToastChannel,
  type CookieToastContent,
  runCookieToast,
} from './card-page.in-page.ts';
import { besideField, CARD_MARGIN, cookieToastBounds, overPage } from './card-place.ts';

const VISIBLE_MS = 3_000;
/** A card with buttons stays for longer, so that there is time to decide. */
const ACTION_VISIBLE_MS = 6_000;
const FADE_MS = 200;
/**
 * How long a page may take to tell where its field is. One that is busy for longer gets the card at its usual
 * place.
 */
const MEASURE_MS = 500;
const MAX_TEXT = 200;
const MAX_LABEL = 32;
const MAX_ACTIONS = 2;
const ACTIONS = ['details', 'enable', 'reload', 'learn-cookies', 'learn-writing', 'guidance-dismiss'];

/** What the card in a window is about, for as long as it is there. */
interface Card {
  readonly tab: Tab;
  readonly origin: string;
  readonly persistent: boolean;
  view?: PageView;
  timer?: NodeJS.Timeout | undefined;
  /** When the timer was set, and for how long. */
  since: number;
  remaining: number;
}

export interface CookieToastParts extends OverlayParts {
  readonly ipc: AuthorizedIpcRegistrar;
  readonly tabById: (id: string) => Tab | undefined;
  readonly selectedIn: (window: ShellWindow) => Tab | undefined;
  readonly reload: (tab: Tab) => Promise<unknown>;
  /** Tells the window's page of a button that is its to answer. */
  readonly tell: (window: ShellWindow, action: { readonly id: string; readonly tabId: string }) => void;
}

export interface CookieToast {
  /** Shows a card about the page in front, in place of the last one. False when that can't be, or is no longer wanted. */
  show(window: ShellWindow, request: MethodArgument<'showCookieToast'>): Promise<boolean>;
  hide(window: ShellWindow, options?: { readonly immediate?: boolean }): void;
  /** Takes a card away when its page is no longer in front. */
  readonly tabListener: TabListener;
}

const originOf = (tab: Tab) => parseWebUrl(tab.currentUrl)?.origin ?? '';

export function createCookieToast(parts: CookieToastParts): CookieToast {
  const views = createOverlayViews(parts, PAGE);
  const cards = new Map<ShellWindow, Card>();

  function isCurrent(window: ShellWindow, { tab, origin }: Card): boolean {
    return !tab.view.state.closed && parts.selectedIn(window) === tab && originOf(tab) === origin;
  }

  async function show(window: ShellWindow, request: MethodArgument<'showCookieToast'>): Promise<boolean> {
    const { tabId, title, detail, note, education, icon, actions: offered, anchor } = membersOf(request);
    const tab = parts.tabById(textOf(tabId));
    const origin = tab && originOf(tab);
    const persistent = education === true;
    const isWanted = () => !window.state.closed && (!persistent || window.state.focused);
    if (!tab || !origin || parts.selectedIn(window) !== tab || !isWanted()) return false;

    const actions = cleanActions(offered);
    const visibleMs = actions.length > 0 ? ACTION_VISIBLE_MS : VISIBLE_MS;
    const before = cards.get(window);
    clearTimeout(before?.timer);
    const card: Card = { tab, origin, persistent, since: 0, remaining: visibleMs };
    cards.set(window, card);
    const content: CookieToastContent = {
      title: textOf(title).slice(0, MAX_TEXT),
      detail: textOf(detail).slice(0, MAX_TEXT),
      note: textOf(note).slice(0, MAX_TEXT),
      icon: icon === 'writing' ? 'writing' : 'privacy',
      persistent,
      actions,
      visibleMs,
      fadeMs: FADE_MS,
    };

    const view = await views.in(window).catch(() => undefined);
    // A later card, or the wish for none, came first.
    if (cards.get(window) !== card) return false;
    if (!view || !isWanted() || !isCurrent(window, card)) {
      hide(window, { immediate: true });
      return false;
    }
    card.view = view;
    const expanded = actions.length > 0 || content.note !== '';
    const place = cookieToastBounds(placeOf(anchor), window.state.contentBounds.width, { expanded });
    // An introduction comes unasked, often in a pause between two words.
    await view.setBounds(persistent ? await outOfTheWay(place, tab.view) : place);
    await view.raise();
    await view.setVisible(true);
    tellMoved(view);
    if (cards.get(window) !== card) return false;
    view.send('orvan-cookie-toast:show' satisfies CookieToastChannel, content);
    countDown(window, card);
    return true;
  }

  function countDown(window: ShellWindow, card: Card): void {
    if (card.persistent) return;
    card.since = Date.now();
    card.timer = setTimeout(() => hide(window), card.remaining);
    card.timer.unref();
  }

  function forget(window: ShellWindow, card: Card): void {
    clearTimeout(card.timer);
    if (cards.get(window) === card) cards.delete(window);
  }

  function hide(window: ShellWindow, { immediate = false } = {}): void {
    const card = cards.get(window);
    if (!card) return;
    forget(window, card);
    const { view } = card;
    const vanish = () => {
      // Another card may have come into the same view.
      if (view && !view.state.closed && !cards.has(window)) view.setVisible(false).catch(() => {});
    };
    if (immediate || !view) vanish();
    else {
      view.send('orvan-cookie-toast:hide' satisfies CookieToastChannel);
      setTimeout(vanish, FADE_MS).unref();
    }
  }

  function act(window: ShellWindow, card: Card, id: unknown): boolean {
    if (!isOneOf(id, ACTIONS)) return false;
    if (!isCurrent(window, card)) {
      hide(window, { immediate: true });
      return false;
    }
    hide(window);
    if (id === 'reload') parts.reload(card.tab).catch(() => {});
    else parts.tell(window, { id, tabId: card.tab.id });
    return true;
  }

  const ipc = createSurfaceIpc<CookieToastChannel>(
    parts.ipc,
    ({ view, frame }) => views.has(view) && frame === view.mainFrame,
  );
  /** Answers a message of the card's page. Nothing for a card that is on its way out. */
  const answer = (
    channel: CookieToastChannel,
    work: (window: ShellWindow, card: Card, id: unknown) => unknown,
  ) =>
    ipc.handle(channel, ({ view: { window } }, id) => {
      const card = cards.get(window);
      return { ok: card !== undefined && work(window, card, id) !== false };
    });
  answer('orvan-cookie-toast:dismiss', (window) => hide(window));
  answer('orvan-cookie-toast:action', act);
  answer('orvan-cookie-toast:pause', (_, card) => {
    if (!card.timer) return;
    clearTimeout(card.timer);
    card.timer = undefined;
    card.remaining = Math.max(0, card.remaining - (Date.now() - card.since));
  });
  answer('orvan-cookie-toast:resume', (window, card) => {
    if (!card.timer) countDown(window, card);
  });

  function withdraw(isStale: (card: Card, window: ShellWindow) => boolean): void {
    for (const [window, card] of [...cards]) if (isStale(card, window)) hide(window, { immediate: true });
  }

  return Object.freeze({
    show,
    hide,
    tabListener: {
      created(tab) {
        tab.view.on('navigation-started', ({ mainFrame, inPage }) => {
          if (mainFrame && !inPage) withdraw((card) => card.tab === tab);
        });
      },
      showing: (tab) => withdraw((card, window) => window === tab.view.window && card.tab !== tab),
      hidden: (window) => withdraw((_, shown) => shown === window),
      removed: (tab) => withdraw((card) => card.tab === tab),
    },
  } satisfies CookieToast);
}

async function outOfTheWay(card: Bounds, view: PageView): Promise<Bounds> {
  const field = await focusedField(view);
  const { bounds: page } = view.state;
  const place = overPage(card, page);
  const room = { width: page.x + page.width, height: page.y + page.height };
  return field ? besideField(place, field, room) : place;
}

/** Finds the field in which the person types, in the window. */
async function focusedField(page: PageView): Promise<Bounds | undefined> {
  const found = await page.call(measureFocusedField, [], { timeoutMs: MEASURE_MS }).catch(() => null);
  if (!found) return;
  const { bounds } = page.state;
  const zoom = bounds.width / found.pageWidth;
  return {
    x: bounds.x + found.x * zoom,
    y: bounds.y + found.y * zoom,
    width: found.width * zoom,
    height: found.height * zoom,
  };
}

/** Runs in the page. */
function measureFocusedField() {
  const field = document.activeElement;
  if (!field?.matches('input, textarea, iframe, [contenteditable]')) return null;
  const { x, y, width, height } = field.getBoundingClientRect();
  return { x, y, width, height, pageWidth: innerWidth };
}

function cleanActions(offered: unknown): readonly CookieToastAction[] {
  return listOf(offered as Unread<CookieCard['actions']>)
    .map(membersOf)
    .flatMap(({ id, label, primary }) => {
      const text = textOf(label).trim().slice(0, MAX_LABEL);
      return matches(id, /^[a-z][a-z-]{0,23}$/) && text ? { id, label: text, primary: primary === true } : [];
    })
    .slice(0, MAX_ACTIONS);
}

function placeOf(anchor: unknown) {
  const { right, bottom } = membersOf(anchor as Unread<CookieCardAnchor>);
  const number = (value: unknown) => (Number.isFinite(value) ? Number(value) : 0);
  return { right: number(right), bottom: number(bottom) };
}

const icon = (id: string, path: string) =>
  `<svg id="${id}" width="20" height="20" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2"
stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${path}</svg>`;

const PAGE = {
  title: 'Site notice',
  style: `
html, body { overflow: hidden; background: none; }
#card { position: relative; display: grid; grid-template-columns: auto 1fr auto; gap: var(--space-1) var(--space-3);
  align-items: start; margin: ${CARD_MARGIN}px; padding: var(--space-3); overflow: hidden; border: 1px solid var(--border-strong);
  border-radius: var(--radius-large); background: var(--surface-raised); box-shadow: var(--shadow-raised); opacity: 0; }
#card > svg { margin-top: 1px; color: var(--accent-text); }
h1, p { margin: 0; }
h1 { overflow: hidden; font-size: var(--text-body); font-weight: var(--weight-strong); line-height: var(--leading-tight);
  text-overflow: ellipsis; white-space: nowrap; }
p { color: var(--text-muted); font-size: var(--text-small); line-height: var(--leading-tight); }
#detail { display: -webkit-box; margin-top: var(--space-1); overflow: hidden; -webkit-box-orient: vertical; -webkit-line-clamp: 2; }
[data-actions] #detail { display: block; }
#note, #actions { grid-column: 1 / -1; }
#dismiss { margin: calc(-1 * var(--space-1)); }
#actions { display: flex; gap: var(--space-2); margin-top: var(--space-2); }
#actions .ui-button--primary { flex: 1; }
#card::after { position: absolute; inset: auto 0 0; height: 2px; background: var(--accent); transform-origin: left; content: ""; }
#card[data-persistent]::after { display: none; }
#card[data-state="shown"] { opacity: 1; animation: enter var(--fade) var(--ease-out); }
#card[data-state="shown"]::after { animation: count-down var(--visible) linear forwards; }
#card[data-state="leaving"]::after { display: none; }
#card[data-paused]::after { animation-play-state: paused !important; }
#card[data-state="leaving"] { opacity: 0; transition: opacity var(--fade); }
@keyframes enter { from { opacity: 0; transform: translateY(-4px); } }
@keyframes count-down { to { transform: scaleX(0); } }
@media (prefers-reduced-motion: reduce) {
  #card[data-state] { animation: none; transition: none; }
  #card::after { display: none; }
}`,
  body: `<main><div id="card" role="status">
${icon('privacy', '<path d="M12 3 4 6v6c0 4.5 3.4 7.7 8 9 4.6-1.3 8-4.5 8-9V6z"/><path d="m9 12 2 2 4-4"/>')}
${icon('writing', '<path d="M12 20h9M16.5 3.5a2.1 2.1 0 0 1 3 3L7 19l-4 1 1-4z"/>')}
<div><h1 id="title"></h1><p id="detail"></p></div>
<button type="button" id="dismiss" class="ui-icon-button" aria-label="Dismiss">×</button>
<p id="note"></p><div id="actions"></div></div></main>`,
  script: runCookieToast,
  data: null,
  comesUnasked: true,
};
