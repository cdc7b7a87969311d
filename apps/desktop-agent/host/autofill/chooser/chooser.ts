// The list of saved details beside a website's field, in which the person chooses one.
import type { Bounds, PageView, Sender, Views } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import {
  createPageCard,
  type PageCard,
  passwordPromptPosition,
  placeOf,
  writePageCard,
} from '../../passwords/contract.ts';
import type { PersonalDetailSuggestion } from '../details/personal-detail-suggestions.ts';
import type { FieldRequest } from '../field-request.ts';
import type { DetailsChannel } from '../pages/personal-details.in-page.ts';
import { type ChooserChannel, runChooser } from './chooser-page.in-page.ts';

/** One at a time in the whole application: the next one closes the one before. */
export interface PersonalDetailsPrompt {
  /** The key of the chosen one, or null. */
  show(
    sender: Sender,
    offers: readonly PersonalDetailSuggestion[],
    field: Pick<FieldRequest, 'anchor' | 'screenAnchor' | 'isTyping'>,
  ): Promise<string | null>;
  /** The keyboard stays in the website's field, whose page passes on what it means. True when that did something. */
  control(sender: Sender, action: unknown): boolean;
  /** Whether the person has just called the list of this page, or moved in it. */
  isChoosingIn(page: PageView): boolean;
  close(): void;
}

/** A row, as the list's page gets it. */
export interface ChooserRow {
  readonly key: string;
  readonly label: string;
  readonly preview: string;
}

export interface ChooserModel {
  readonly rows: readonly ChooserRow[];
  /** The host of the frame that asked. */
  readonly site: string;
}

interface ActiveChooser {
  readonly sender: Sender;
  readonly rows: readonly ChooserRow[];
  readonly settle: (key: string | null) => void;
  readonly stopWatching: () => void;
  /** When the person last did something for the list. Never for one that came by itself while they were writing. */
  usedAt: number;
  /** The row that Enter takes; -1 for none. */
  selected: number;
  card?: PageCard;
}

const WIDTH = 380;
/** How long somebody looks at the list before they choose. One that is left open keeps nobody waiting for longer. */
const CHOOSING_MS = 5_000;
const HEIGHT = { ofFrame: 100, ofRow: 56, most: 440 };

export function createPersonalDetailsPrompt(parts: {
  readonly views: Pick<Views, 'create'>;
  readonly ipc: AuthorizedIpcRegistrar;
  /** The person wants to see and change what is saved. */
  readonly manage: (page: PageView) => void;
}): PersonalDetailsPrompt {
  let active: ActiveChooser | undefined;
  const cards = new WeakSet<PageView>();

  function show(
    sender: Sender,
    offers: readonly PersonalDetailSuggestion[],
    field: Pick<FieldRequest, 'anchor' | 'screenAnchor' | 'isTyping'>,
  ): Promise<string | null> {
    close();
    const { visible, closed } = sender.view.window.state;
    if (offers.length === 0 || !visible || closed) return Promise.resolve(null);
    const { promise, resolve } = Promise.withResolvers<string | null>();
    const chooser: ActiveChooser = {
      sender,
      rows: offers.map(rowOf),
      settle: resolve,
      stopWatching: watch(sender.view, () => finish(chooser, null)),
      usedAt: field.isTyping ? Number.NEGATIVE_INFINITY : performance.now(),
      selected: -1,
    };
    active = chooser;
    open(chooser, anchorOf(sender, field)).catch(() => finish(chooser, null));
    return promise;
  }

  async function open(chooser: ActiveChooser, anchor: Bounds | undefined): Promise<void> {
    const { sender, rows } = chooser;
    const card = await createPageCard(parts.views, sender.view);
    chooser.card = card;
    cards.add(card.view);
    if (active !== chooser) return card.close();
    card.view.on('closed', () => finish(chooser, null));
    const place = placeOf(sender.view);
    const size = {
      width: Math.min(WIDTH, place.page.width, place.area.width),
      height: Math.min(
        HEIGHT.ofFrame + HEIGHT.ofRow * rows.length,
        HEIGHT.most,
        place.page.height,
        place.area.height,
      ),
    };
    await card.place({ ...passwordPromptPosition(anchor, place, size), ...size });
    const data: ChooserModel = { rows, site: new URL(sender.origin).host };
    await writePageCard(card, { ...PAGE, data });
    if (active !== chooser) return;
    highlight(chooser);
    sender.frame.send('orvan-browser-page:autofill-open' satisfies DetailsChannel);
    await card.show();
  }

  async function finish(chooser: ActiveChooser, key: string | null): Promise<void> {
    if (active !== chooser) return;
    active = undefined;
    chooser.stopWatching();
    await chooser.card?.close();
    chooser.settle(key);
  }

  function close(): void {
    if (active) void finish(active, null);
  }

  function highlight({ card, selected }: ActiveChooser): void {
    card?.view.send('orvan-autofill-prompt:highlight' satisfies ChooserChannel, selected);
  }

  function choose(chooser: ActiveChooser, key: unknown): boolean {
    const row = chooser.rows.find((one) => one.key === key);
    if (!row && key !== null && key !== 'manage') return false;
    void finish(chooser, row?.key ?? null);
    if (key === 'manage') parts.manage(chooser.sender.view);
    return true;
  }

  function control({ view, frame }: Sender, action: unknown): boolean {
    const chooser = active;
    if (chooser?.sender.view !== view || chooser.sender.frame !== frame) return false;
    const { rows, selected } = chooser;
    if (action === 'dismiss') return choose(chooser, null);
    if (action === 'accept') return choose(chooser, rows[selected]?.key);
    if (action !== 'next' && action !== 'previous') return false;
    const next = action === 'next' ? selected + 1 : Math.max(selected, 0) - 1;
    chooser.selected = (next + rows.length) % rows.length;
    chooser.usedAt = performance.now();
    highlight(chooser);
    return true;
  }

  const ipc = createSurfaceIpc<ChooserChannel>(
    parts.ipc,
    ({ view, frame }) => cards.has(view) && frame === view.mainFrame,
  );
  ipc.handle('orvan-autofill-prompt:choose', ({ view }, key) =>
    active?.card?.view === view ? choose(active, key) : false,
  );

  const isChoosingIn = (page: PageView) =>
    active?.sender.view === page && performance.now() - active.usedAt < CHOOSING_MS;

  return Object.freeze({ show, control, close, isChoosingIn });
}

/**
 * Ends when the page or its window is no longer what the list was opened over, or the person has gone on to the window's
 * own page, such as the address or Ask. That the window has lost the keyboard says nothing: it is also told so while the
 * keyboard goes from one of its pages or frames to another.
 */
function watch(page: PageView, end: () => void): () => void {
  const offs = [
    page.on('navigation-started', end),
    page.on('closed', end),
    page.window.page.on('focus', end),
    ...(['resized', 'hidden', 'minimized', 'closed'] as const).map((event) => page.window.on(event, end)),
  ];
  return () => {
    for (const off of offs) off();
  };
}

/**
 * Where the field is, in the page's own pixels. A frame doesn't know where in the page it is, only where the pointer
 * was.
 */
function anchorOf(
  { view, frame }: Sender,
  { anchor, screenAnchor }: Pick<FieldRequest, 'anchor' | 'screenAnchor'>,
): Bounds | undefined {
  if (frame === view.mainFrame) return anchor;
  if (!screenAnchor) return undefined;
  const { contentBounds } = view.window.state;
  const { bounds, zoom } = view.state;
  return {
    ...screenAnchor,
    x: (screenAnchor.x - contentBounds.x - bounds.x) / zoom,
    y: (screenAnchor.y - contentBounds.y - bounds.y) / zoom,
  };
}

function rowOf({ key, label, sensitive, value }: PersonalDetailSuggestion): ChooserRow {
  const hidden = key === 'cardNumber' ? `•••• ${value.slice(-4)}` : 'Saved · device confirmation';
  return { key, label, preview: sensitive ? hidden : value };
}

const PAGE = {
  title: 'Autofill',
  style: `
main { display: flex; flex-direction: column; height: 100%; overflow: hidden; }
header, footer { display: flex; flex: none; align-items: center; justify-content: space-between; gap: var(--space-3);
  padding: var(--space-2) var(--space-3); color: var(--text-muted); font-size: var(--text-small); }
header strong { color: var(--text); font-weight: var(--weight-medium); }
#site { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
#rows { flex: 1; min-height: 0; overflow: auto; padding: 0 var(--space-1); }
#rows button { display: grid; align-content: center; justify-items: start; width: 100%; height: 56px; padding: var(--space-2);
  line-height: var(--leading-tight); text-align: start; }
#rows button > * { max-width: 100%; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
#rows strong { font-weight: var(--weight-medium); }
#rows small { color: var(--text-muted); font-size: var(--text-small); }
footer { border-top: 1px solid var(--border); }
footer { font-size: var(--text-tiny); white-space: nowrap; }
footer button { margin-left: calc(-1 * var(--space-2)); }`,
  body: `<main role="dialog" aria-label="Autofill"><header><strong>Autofill</strong><span id="site"></span></header>
<div id="rows" role="listbox" aria-label="Saved details"></div>
<footer><button type="button" id="manage" class="ui-button ui-button--quiet ui-button--compact">Manage saved details</button>
<span>↑ ↓ to choose · Esc to close</span></footer></main>`,
  script: runChooser,
};
