// The hand-over of a window's tab area between the UI and the host's page views.
import type { TabState } from './pages.ts';

export const SURFACE_MODES = Object.freeze({
  /** The UI draws the tab area. */
  RENDERER: 'renderer',
  /** A tab's page lies over it. */
  NATIVE: 'native',
  /** A tab is presented, but hidden while something of the UI covers its place. */
  SUSPENDED: 'suspended',
} as const);
export type SurfaceMode = (typeof SURFACE_MODES)[keyof typeof SURFACE_MODES];

/** A rectangle in the window's own page. */
export interface ViewBounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** A part of the UI that is seen through the tab over it, with corners as round as this. */
export interface PageOpening extends ViewBounds {
  readonly radius: number;
}

/** What a window's tab area shows. Replaced at every change. */
export interface SurfacePresentation {
  readonly revision: number;
  /** The tab that the latest transition wants to show. */
  readonly desiredTabId: string;
  readonly committedTabId: string;
  /** Empty while the UI draws the area. */
  readonly nativePageId: string;
  /** As the caller named it: `web`, `internal`, `error`… */
  readonly documentKind: string;
  readonly mode: SurfaceMode;
  readonly suspended: boolean;
  readonly suspendReason?: string;
  /** The open transition. */
  readonly pending: {
    readonly token: string;
    readonly mode: 'native' | 'renderer';
    readonly documentKind: string;
  } | null;
  readonly settledTransition: { readonly token: string; readonly status: 'committed' | 'cancelled' } | null;
}

/** How a page lies in its window. */
export interface NativePresentation {
  readonly attached: boolean;
  readonly visible: boolean;
  readonly bounds: ViewBounds | null;
}

export type NativePage = TabState & { readonly presentation: NativePresentation };

export interface SurfaceSnapshot extends SurfacePresentation {
  readonly attached: boolean;
  readonly visible: boolean;
  readonly native: NativePage | null;
}

export interface BeginSurfaceOptions {
  readonly tabId: string;
  readonly documentKind?: string;
  /** Anything but `renderer` begins a native transition. */
  readonly mode?: SurfaceMode;
}

export interface CommitSurfaceOptions {
  readonly token: string;
  readonly tabId?: string | undefined;
  /** Needed for a native presentation. */
  readonly pageId?: string | undefined;
  readonly documentKind?: string | undefined;
  readonly mode?: SurfaceMode | undefined;
  readonly bounds?: ViewBounds | undefined;
  /** False presents the page hidden behind the UI's overlay. */
  readonly resumeOverlay?: boolean | undefined;
  /** False leaves the keyboard where it is. */
  readonly focus?: boolean | undefined;
}

export interface SurfaceResult {
  readonly ok: boolean;
  /** A newer transition, or another page, has taken the place of the one named. Nothing changed. */
  readonly stale?: boolean;
  /** The surface was as asked already. */
  readonly unchanged?: boolean;
  readonly presentation: SurfacePresentation;
}

export interface BegunSurface extends SurfaceResult {
  readonly token: string;
}

/** A result that may have put a page on the screen. */
export interface PresentedSurface extends SurfaceResult {
  readonly page: TabState | null;
}

/** Whole numbers that a view can have: a place within the window, a size of at least one pixel. */
export function normalizeViewBounds(
  bounds?: { readonly [Side in keyof ViewBounds]?: unknown } | null,
): ViewBounds {
  const atLeast = (least: number, value: unknown) =>
    Number.isFinite(Number(value)) ? Math.max(least, Math.round(Number(value))) : least;
  return {
    x: atLeast(0, bounds?.x),
    y: atLeast(0, bounds?.y),
    width: atLeast(1, bounds?.width),
    height: atLeast(1, bounds?.height),
  };
}
