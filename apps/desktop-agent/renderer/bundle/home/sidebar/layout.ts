// How the sidebar stands: what the user chose, what overrides that for a while, and the classes that follow.
import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';
import type {
  AutoCollapseReason,
  SidebarFeature,
  SidebarHandlers,
  SidebarPosition,
} from '../../../contracts/home/sidebar.ts';
import { createObservableStore, useObservableStore } from '../../core/observable-store.ts';

interface Layout {
  /** Absent in an internal document, which has no sidebar. */
  readonly handlers?: SidebarHandlers;
  readonly position: SidebarPosition;
  readonly preferredCollapsed: boolean;
  readonly preferredHidden: boolean;
  /** In pixels, when the user dragged the rail to a width. */
  readonly preferredWidth: number | null;
  /** While the edge is being dragged. */
  readonly draggedWidth: number | null;
  readonly isAutoCollapsed: boolean;
  /** In a small window, or with large text, the labels would push the toolbar out of it. */
  readonly isShortOfRoom: boolean;
  /** A compact rail is shown whole for a while. */
  readonly isHeldOpen: boolean;
  /** Hidden, but shown while the pointer is in it. */
  readonly isRevealed: boolean;
  readonly isSpacesPopoverOpen: boolean;
}

export const layout = createObservableStore<Layout>({
  position: 'left',
  preferredCollapsed: false,
  preferredHidden: false,
  preferredWidth: null,
  draggedWidth: null,
  isAutoCollapsed: false,
  isShortOfRoom: false,
  isHeldOpen: false,
  isRevealed: false,
  isSpacesPopoverOpen: false,
});

/**
 * The width of the screen, in pixels, from which on the expanded rail lets a conversation keep its whole
 * width.
 */
const ROOM_FOR_LABELS = 1200;

/** The widths of a small window, as in bars.css, where the toolbar's buttons drop their labels. */
const SMALL_WINDOW = '(width < 760px)';

const reasons = new Set<AutoCollapseReason>();
const preferences = () => window.OrvanPreferenceStorage;

export const appElement = () => document.querySelector<HTMLElement>('.app') ?? document.body;

/** A length of the design, in pixels. */
export function pixels(token: string): number {
  return Number.parseFloat(getComputedStyle(appElement()).getPropertyValue(token)) || 0;
}

export function clampWidth(width: number): number {
  return Math.round(
    Math.min(Math.max(width, pixels('--rail-collapsed')), pixels('--sidebar-resize-max-width')),
  );
}

const isTooNarrowForLabels = (width: number) => width < pixels('--sidebar-label-min-width');

/** What is on screen. */
export function shownLayout(state = layout.snapshot()) {
  const { position, preferredCollapsed, preferredWidth, draggedWidth } = state;
  const isOnTop = position === 'top';
  const isSqueezed = (state.isAutoCollapsed || state.isShortOfRoom) && !preferredCollapsed;
  const collapsed =
    draggedWidth === null ? isSqueezed || preferredCollapsed : isTooNarrowForLabels(draggedWidth);
  return {
    ...state,
    isOnTop,
    collapsed: isOnTop || (collapsed && !state.isHeldOpen),
    hidden: state.preferredHidden && !state.isRevealed,
    width: isOnTop || state.isHeldOpen ? null : (draggedWidth ?? (isSqueezed ? null : preferredWidth)),
  };
}

export const useLayout = () => shownLayout(useObservableStore(layout));

/** Takes up the saved layout, and keeps the page in step with the layout from then on. */
export function startLayout(handlers: SidebarHandlers, lifetime: PageLifetime): void {
  const read = preferences().getUiPreference;
  const isNewProfile =
    read('sidebarCollapsed') === null &&
    read('sidebarHidden') === null &&
    !(['sidebarLayoutVersion', 'onboardingState', 'sidebarWidth'] as const).some(read);
  // The labels explain the icons to a newcomer, where they leave the page enough room.
  if (isNewProfile) saveWidth(window.screen.availWidth < ROOM_FOR_LABELS, null);
  const version = window.orvanBrowser?.platform === 'darwin' ? 'mac-unified-chrome-v2' : 'labelled-v1';
  if (read('sidebarLayoutVersion') !== version)
    preferences().setUiPreference('sidebarLayoutVersion', version);

  const savedWidth = Number(read('sidebarWidth'));
  const preferredWidth = savedWidth > 0 && Number.isFinite(savedWidth) ? clampWidth(savedWidth) : null;
  layout.patch({
    handlers,
    position: readPosition(),
    preferredWidth,
    preferredCollapsed: preferredWidth
      ? isTooNarrowForLabels(preferredWidth)
      : read('sidebarCollapsed') === 'true',
    preferredHidden: read('sidebarHidden') === 'true',
  });

  const smallWindow = window.matchMedia(SMALL_WINDOW);
  const followWindow = () => layout.patch({ isShortOfRoom: smallWindow.matches });
  followWindow();
  lifetime.listen(smallWindow, 'change', followWindow);

  let shown = applyLayout();
  lifetime.add(
    layout.subscribe(() => {
      const before = shown;
      shown = applyLayout();
      if (shown !== before) handlers.onLayoutChange(shownLayout());
    }),
  );
  const stop = window.orvanBrowser?.onUiPreferenceChanged?.(() => layout.patch({ position: readPosition() }));
  if (stop) lifetime.add(stop);
}

const readPosition = () => (preferences().getUiPreference('sidebarPosition') === 'top' ? 'top' : 'left');

/** Gives a text that changes whenever the rail's shape does. */
function applyLayout(): string {
  const { position, collapsed, hidden, width, draggedWidth } = shownLayout();
  const app = appElement();
  app.dataset.navigationPosition = position;
  app.classList.toggle('is-sidebar-collapsed', collapsed);
  app.classList.toggle('is-sidebar-hidden', hidden);
  app.classList.toggle('is-resizing-sidebar', draggedWidth !== null);
  app.style.setProperty('--sidebar-custom-width', width === null ? null : `${width}px`);
  return [position, collapsed, hidden, width].join();
}

/** Saves on which side the sidebar stands. False when the host refuses. */
export function saveSidebarPosition(position: SidebarPosition): boolean {
  if (window.orvanBrowser?.setUiPreference?.('sidebarPosition', position) === false) return false;
  layout.patch({ position, isRevealed: false });
  return true;
}

function saveWidth(collapsed: boolean, width: number | null): void {
  preferences().setUiPreference('sidebarCollapsed', collapsed);
  preferences().setUiPreference('sidebarWidth', width ?? '');
}

export function setHidden(preferredHidden: boolean): void {
  preferences().setUiPreference('sidebarHidden', preferredHidden);
  layout.patch({ preferredHidden, isRevealed: false, isSpacesPopoverOpen: false });
}

function chooseWidth(preferredCollapsed: boolean, preferredWidth: number | null): void {
  const { handlers, position, isRevealed } = layout.snapshot();
  if (!handlers || position === 'top') return;
  saveWidth(preferredCollapsed, preferredWidth);
  layout.patch({
    preferredCollapsed,
    preferredWidth,
    draggedWidth: null,
    isAutoCollapsed: false,
    isShortOfRoom: false,
  });
  if (isRevealed) setHidden(false);
}

export const keepDraggedWidth = (width: number) => chooseWidth(isTooNarrowForLabels(width), width);

export const collapse: SidebarFeature['collapse'] = {
  isCollapsed: () => shownLayout().collapsed,
  setCollapsed: (collapsed) => chooseWidth(collapsed, null),
  toggle() {
    const { hidden, collapsed } = shownLayout();
    if (hidden) setHidden(false);
    else chooseWidth(!collapsed, null);
  },
  setAutoCollapse(reason, active) {
    const hadReasons = reasons.size > 0;
    if (active) reasons.add(reason);
    else reasons.delete(reason);
    // A choice that the user made meanwhile stands until the last reason has ended.
    if (hadReasons !== reasons.size > 0) layout.patch({ isAutoCollapsed: !hadReasons });
  },
  holdOpen: (isHeldOpen) => void layout.patch({ isHeldOpen }),
  hasAutoCollapseReason: (reason) => reasons.has(reason),
  keepCollapsed() {
    const { isAutoCollapsed, preferredCollapsed } = layout.snapshot();
    if (isAutoCollapsed && !preferredCollapsed) chooseWidth(true, null);
  },
};
