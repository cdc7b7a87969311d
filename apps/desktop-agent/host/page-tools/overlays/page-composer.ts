// The page composer: a field for a question that floats over the page, shrinks to a pill and can be dragged.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { ComposerState } from '#shared/page-tools/contract.ts';
import { normalizeViewBounds } from '#shared/tabs/surface.ts';
import type { Bounds, PageView, Point, ShellWindow } from '#shell/types/index.ts';
import type { Bridge } from '../../bridge/bridge.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import type { Tabs } from '../../tabs/contract.ts';
import type { AppWindows } from '../../windows/contract.ts';
import { iconButton } from '../tool-pages.ts';
import { createOverlayViews, type OverlayParts } from './overlay-views.ts';
import {
  type ComposerChannel,
  type ComposerMessage,
  runPageComposer,
  type ScreenPoint,
} from './page-composer.in-page.ts';

const PILL = Object.freeze({ width: 176, height: 64 });
const EXPANDED_HEIGHT = 190;
const INSET = 8;
const LONGEST_COMMAND = 4_000;
const ASK = `Ask ${BRAND_NAME} about this page`;

const PAGE = {
  title: ASK,
  style: `
form { position: fixed; inset: auto 10px 10px; display: flex; align-items: center; gap: var(--space-1); height: 56px;
  padding: var(--space-2); border: 1px solid var(--border-strong); border-radius: var(--radius-sheet);
  background: var(--surface-raised); box-shadow: var(--shadow-raised); touch-action: none; user-select: none; }
form[data-form="minimized"] { height: 44px; border-radius: var(--radius-round); }
form[data-form="minimized"] > :not(#pill, #handle), form:not([data-form="minimized"]) #pill, #status:empty { display: none; }
form[data-form="expanded"] { align-items: end; height: 170px; }
textarea { flex: 1; align-self: stretch; min-width: 0; padding: var(--space-2); border: 0; background: none; resize: none;
  outline: 0 !important; }
#handle { cursor: grab; }
#pill { flex: 1; padding: 0; border: 0; background: none; font-weight: var(--weight-medium); }
#status { color: var(--text-muted); font-size: var(--text-small); }
#send, [aria-pressed="true"] { background: var(--accent); color: var(--on-accent); }`,
  body: `<form id="composer" data-form="minimized" aria-label="${ASK}">
${iconButton('handle', 'grip', 'Drag page assistant', 'Drag to move')}
<button type="button" id="pill" aria-label="${ASK}" title="Click to open · Drag to move">Ask ${BRAND_NAME}</button>
<textarea id="field" rows="1" aria-label="${ASK}" placeholder="${ASK}…"></textarea><span id="status" role="status"></span>
${iconButton('expand', 'expand', 'Open expanded view')}
${iconButton('dictate', 'microphone', 'Dictate into this field', 'Dictate')}
${iconButton('voice', 'voice', 'Ask by voice')}${iconButton('send', 'send', `Send to ${BRAND_NAME}`)}
${iconButton('minimize', 'minus', 'Minimize page assistant', 'Minimize')}</form>`,
  script: runPageComposer,
  data: null,
};

export interface ComposerPlace extends ComposerState {
  /** Where the UI wants the normal form. */
  readonly bounds: Bounds;
  readonly container: Bounds;
  /** The middle of its bottom edge, once the person has dragged it. */
  readonly anchor?: Point | undefined;
}

/** Where the composer stands. It grows and shrinks upwards around its anchor, and stays inside its container. */
export function resolveBrowserComposerBounds(place: ComposerPlace): Bounds {
  const { bounds, container, anchor = anchorOf(bounds) } = place;
  const size = place.minimized ? PILL : { ...bounds, ...(place.expanded && { height: EXPANDED_HEIGHT }) };
  const width = Math.min(size.width, Math.max(1, container.width - 2 * INSET));
  const height = Math.min(size.height, Math.max(1, container.height - 2 * INSET));
  const within = (wanted: number, start: number, room: number) =>
    Math.round(Math.min(Math.max(wanted, start + INSET), start + room - INSET));
  return {
    x: within(anchor.x - size.width / 2, container.x, container.width - width),
    y: within(anchor.y - size.height, container.y, container.height - height),
    width,
    height,
  };
}

const anchorOf = ({ x, y, width, height }: Bounds): Point => ({ x: x + width / 2, y: y + height });

export function connectPageComposer(
  parts: OverlayParts & {
    readonly bridge: Pick<Bridge, 'mainIpc' | 'authorizedIpc' | 'events'>;
    readonly tabs: Pick<Tabs, 'listen' | 'selectedIn'>;
    readonly windows: Pick<AppWindows, 'listen' | 'workspace'>;
  },
): void {
  const { bridge, tabs, windows } = parts;
  const composers = createOverlayViews(parts, PAGE);
  let place: ComposerPlace | undefined;
  let host: ShellWindow | undefined;
  let shown: PageView | undefined;
  /** The way from the pointer to the anchor, during a drag. */
  let grip: Point | undefined;

  function change(next: Partial<ComposerPlace> = {}): void {
    if (!place || !shown) return;
    place = { ...place, ...next };
    shown.setBounds(resolveBrowserComposerBounds(place)).catch(() => {});
    shown.setVisible(!tabs.selectedIn(host)?.htmlFullscreenWindow).catch(() => {});
    shown.send('orvan-browser-composer:state' satisfies ComposerChannel, {
      minimized: place.minimized,
      expanded: place.expanded,
    });
  }

  function hide(): void {
    shown?.setVisible(false).catch(() => {});
    host = undefined;
    shown = undefined;
    grip = undefined;
  }

  bridge.mainIpc.handle('orvan-browser:set-composer', async (_, options) => {
    const window = windows.workspace.current;
    if (!window) return { ok: false };
    if (options?.visible !== true || !tabs.selectedIn(window)) {
      if (window === host) hide();
      return { ok: true, visible: false };
    }
    if (window !== host) hide();
    host = window;
    const minimized = options.minimized ?? place?.minimized ?? true;
    const expanded = !minimized && (options.expanded ?? place?.expanded ?? false);
    const bounds = normalizeViewBounds(options.bounds);
    const container = normalizeViewBounds(options.containerBounds ?? bounds);
    place = { minimized, expanded, bounds, container, anchor: place?.anchor };
    const view = await composers.in(window);
    if (host !== window) return { ok: true, visible: false };
    shown = view;
    change();
    await view.raise();
    return { ok: true, visible: true, bounds: resolveBrowserComposerBounds(place), minimized, expanded };
  });

  const messages: Record<ComposerMessage, (value: unknown, window: ShellWindow, now: ComposerPlace) => void> =
    {
      submit(value, window) {
        const command = textOf(value).trim().slice(0, LONGEST_COMMAND);
        if (command) bridge.events.pushToWindow(window, 'orvan-browser:composer-submit', command);
      },
      'voice-mode': (_, window) => bridge.events.pushToWindow(window, 'orvan-browser:composer-voice-mode'),
      'set-minimized': (value) => change({ minimized: value === true, expanded: false }),
      'set-expanded': (value) => change({ minimized: false, expanded: value === true }),
      'drag-start'(value, _, now) {
        const [pointer, anchor] = [pointerOf(value), anchorOf(resolveBrowserComposerBounds(now))];
        grip = { x: anchor.x - pointer.x, y: anchor.y - pointer.y };
      },
      'drag-move'(value, _, now) {
        if (!grip) return;
        const pointer = pointerOf(value);
        const anchor = { x: pointer.x + grip.x, y: pointer.y + grip.y };
        change({ anchor: anchorOf(resolveBrowserComposerBounds({ ...now, anchor })) });
      },
      'drag-end': () => (grip = undefined),
    };
  const ipc = createSurfaceIpc(bridge.authorizedIpc, ({ view }) => composers.has(view));
  for (const [name, hear] of Object.entries(messages))
    ipc.on(`orvan-browser-composer:${name}`, ({ view }, value) => {
      if (view === shown && place) hear(value, view.window, place);
    });

  tabs.listen({ hidden: (window) => window === host && hide(), resized: () => change() });
  windows.listen({
    focused: (window) => window !== host && hide(),
    closed: (window) => window === host && hide(),
  });
}

function pointerOf(value: unknown): Point {
  const { screenX, screenY } = membersOf(value as Unread<ScreenPoint>);
  return { x: Number(screenX) || 0, y: Number(screenY) || 0 };
}
