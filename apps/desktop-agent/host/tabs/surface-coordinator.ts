import { randomBytes } from 'node:crypto';

import { textOf } from '#shared/checks.ts';
import type {
  BeginSurfaceOptions,
  BegunSurface,
  CommitSurfaceOptions,
  NativePage,
  SurfacePresentation,
  SurfaceResult,
  SurfaceSnapshot,
  ViewBounds,
} from '#shared/tabs/surface.ts';

type Place = ViewBounds | undefined;

/** What a coordinator does to its window. */
export interface NativeSurface {
  /** Fails when the window has no such page. */
  attachNative(pageId: string, bounds: Place, how: { resumeOverlay: boolean; focus: boolean }): void;
  detachNative(how: { preserveActive: boolean }): void;
  /** False when the page is gone. */
  resizeNative(pageId: string, bounds: Place): boolean;
  describeNative(pageId: string): NativePage | null;
  onChange(presentation: SurfacePresentation): void;
}

/**
 * Keeps the UI and the host agreed on what one window's tab area shows. Every change is a transition with a token,
 * and only the newest transition can be settled: whoever was overtaken gets `stale` and changes nothing.
 */
export interface SurfaceCoordinator {
  readonly presentation: SurfacePresentation;
  begin(options: BeginSurfaceOptions): BegunSurface;
  commit(options: CommitSurfaceOptions): SurfaceResult;
  /** Shows a page while its transition stays open; cancelling brings back what was there before. */
  preview(options: CommitSurfaceOptions): SurfaceResult;
  cancel(token: string): SurfaceResult;
  /** The person is on the way to the UI's address box: until then pages come without the keyboard. Gives what ends that. */
  keepKeyboard(): () => void;
  isKeyboardKept(): boolean;
  suspend(options?: { readonly reason?: string | undefined }): SurfaceResult;
  resume(options?: { readonly bounds?: Place; readonly focus?: boolean | undefined }): SurfaceResult;
  resize(options: { readonly pageId?: string | undefined; readonly bounds?: Place }): SurfaceResult;
  snapshot(): SurfaceSnapshot;
  currentTransition(token: string): boolean;
  /** Whether the area shows this page, or the UI's error card in its place. */
  ownsPageState(pageId: string): boolean;
}

const FIRST: SurfacePresentation = Object.freeze({
  revision: 0,
  desiredTabId: '',
  committedTabId: '',
  nativePageId: '',
  documentKind: '',
  mode: 'renderer',
  suspended: false,
  pending: null,
  settledTransition: null,
});

const WITHOUT_PAGE = Object.freeze({ nativePageId: '', mode: 'renderer', suspended: false } as const);

export function createBrowserSurfaceCoordinator(native: NativeSurface): SurfaceCoordinator {
  let state = FIRST;
  let committedBounds: Place;
  let keyboardClaims = 0;
  /** What the area showed before the first preview of the open transition. */
  let previewOrigin: { readonly state: SurfacePresentation; readonly bounds: Place } | undefined;

  function publish(change: Partial<SurfacePresentation>): SurfaceResult {
    const presentation = Object.freeze({ ...state, ...change, revision: state.revision + 1 });
    state = presentation;
    native.onChange(presentation);
    return { ok: true, presentation };
  }

  const stale = (): SurfaceResult => ({ ok: false, stale: true, presentation: state });
  const unchanged = (): SurfaceResult => ({ ok: true, unchanged: true, presentation: state });
  const currentTransition = (token: string) => state.pending !== null && state.pending.token === token;

  function begin({ tabId, documentKind, mode }: BeginSurfaceOptions): BegunSurface {
    const token = randomBytes(12).toString('hex');
    const pending = {
      token,
      mode: mode === 'renderer' ? mode : ('native' as const),
      documentKind: textOf(documentKind),
    };
    return { ...publish({ desiredTabId: textOf(tabId), pending }), token };
  }

  function documentOf({ tabId, documentKind }: CommitSurfaceOptions) {
    return {
      desiredTabId: tabId || state.desiredTabId,
      documentKind: documentKind || state.pending?.documentKind || state.documentKind,
    };
  }

  function attach({ pageId, bounds, resumeOverlay, focus }: CommitSurfaceOptions) {
    if (!pageId) throw new TypeError('A native presentation requires a pageId.');
    const visible = resumeOverlay !== false;
    const takesKeyboard = focus !== false && keyboardClaims === 0;
    native.attachNative(pageId, bounds, { resumeOverlay: visible, focus: takesKeyboard });
    return withPage(pageId, visible ? '' : 'overlay');
  }

  function commit(options: CommitSurfaceOptions): SurfaceResult {
    if (!currentTransition(options.token)) return stale();
    const document = documentOf(options);
    const isDrawnByUi = options.mode === 'renderer' || state.pending?.mode === 'renderer';
    if (isDrawnByUi) native.detachNative({ preserveActive: false });
    const page = isDrawnByUi ? WITHOUT_PAGE : attach(options);
    committedBounds = isDrawnByUi ? undefined : options.bounds;
    previewOrigin = undefined;
    return publish({
      ...document,
      ...page,
      committedTabId: document.desiredTabId,
      pending: null,
      settledTransition: { token: options.token, status: 'committed' },
    });
  }

  function preview(options: CommitSurfaceOptions): SurfaceResult {
    if (!currentTransition(options.token) || state.pending?.mode !== 'native') return stale();
    const resumeOverlay = options.resumeOverlay !== false && !state.suspended;
    const page = attach({ ...options, resumeOverlay, focus: false });
    previewOrigin ??= { state, bounds: committedBounds };
    return publish({ ...documentOf(options), ...page });
  }

  function cancel(token: string): SurfaceResult {
    if (!currentTransition(token)) return stale();
    const restored = previewOrigin && { ...previewOrigin.state, ...showAgain(previewOrigin) };
    previewOrigin = undefined;
    return publish({
      ...restored,
      desiredTabId: state.committedTabId,
      pending: null,
      settledTransition: { token, status: 'cancelled' },
    });
  }

  /**
   * Shows the page again that was there before the preview. An overlay that opened meanwhile covers it, too.
   */
  function showAgain({ state: { nativePageId }, bounds }: NonNullable<typeof previewOrigin>) {
    try {
      if (nativePageId) {
        native.attachNative(nativePageId, bounds, { resumeOverlay: !state.suspended, focus: false });
        return withPage(nativePageId, state.suspended ? state.suspendReason || 'overlay' : '');
      }
    } catch {
      // The tab was closed meanwhile: the UI gets the area.
    }
    native.detachNative({ preserveActive: false });
    return { ...WITHOUT_PAGE, suspendReason: '' };
  }

  return Object.freeze({
    get presentation() {
      return state;
    },
    begin,
    commit,
    preview,
    cancel,
    currentTransition,
    keepKeyboard() {
      keyboardClaims++;
      return () => void keyboardClaims--;
    },
    isKeyboardKept: () => keyboardClaims > 0,

    suspend({ reason } = {}) {
      if (state.mode !== 'native') return unchanged();
      native.detachNative({ preserveActive: true });
      return publish(withPage(state.nativePageId, textOf(reason) || 'overlay'));
    },

    resume({ bounds, focus } = {}) {
      if (state.mode !== 'suspended') return unchanged();
      native.attachNative(state.nativePageId, bounds, { resumeOverlay: true, focus: focus !== false });
      return publish(withPage(state.nativePageId, ''));
    },

    resize({ pageId, bounds }) {
      if (state.mode !== 'native' || (pageId && pageId !== state.nativePageId)) return stale();
      if (!previewOrigin) committedBounds = bounds;
      return { ok: native.resizeNative(state.nativePageId, bounds), presentation: state };
    },

    snapshot() {
      const page = state.nativePageId ? native.describeNative(state.nativePageId) : null;
      const { attached = false, visible = false } = page?.presentation ?? {};
      return { ...state, attached, visible, native: page };
    },

    ownsPageState(pageId) {
      if (!pageId) return false;
      if (state.mode === 'native') return state.nativePageId === pageId;
      return state.mode === 'renderer' && state.documentKind === 'error' && state.committedTabId === pageId;
    },
  } satisfies SurfaceCoordinator);
}

/** A page is presented: on screen, or hidden for this reason. */
function withPage(nativePageId: string, suspendReason: string) {
  const suspended = suspendReason !== '';
  return { nativePageId, mode: suspended ? 'suspended' : 'native', suspended, suspendReason } as const;
}
