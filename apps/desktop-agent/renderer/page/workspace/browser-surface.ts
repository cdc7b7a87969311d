/*
 * Hands the content area over between the host's native pages and the documents that the renderer
 * draws, and keeps the last state known to be committed. A request runs through begin and then
 * commitNative or commitRenderer; presentNative and presentRenderer chain these steps and cancel
 * when the commit fails. The current transition and the epoch of the presentation controller
 * decide together whether a request is still wanted. Answers and pushed states meet in one
 * committed state, ordered by revision. A host without the token methods is served through show
 * and hide instead.
 */
import type { SurfacePresentation, SurfaceResult, ViewBounds } from '#shared/tabs/surface.ts';
import type { HostBridge } from '../../contracts/globals/host.ts';
import type {
  BrowserSurface,
  BrowserSurfaceOptions,
  CommittedPage,
  NativeCommitOptions,
  SurfaceRequest,
  SurfaceTransition,
} from '../../contracts/tabs/pages/surface.ts';

/**
 * The base of a first commit without any host state. Its revision 0 lets a pushed state from
 * revision 1 up count as newer.
 */
const NOTHING_COMMITTED = { revision: 0, suspended: false, settledTransition: null };

/**
 * The page's side of the hand-over of the content area. The host gives every request a token and lets only the latest
 * one commit; here every step that waited checks that its request is still the current one.
 */
export class BrowserSurfaceController implements BrowserSurface {
  /**
   * Frozen and replaced as a whole, so a reader may keep a state it was given.
   */
  committed: SurfacePresentation | null = null;
  /**
   * The request begun last. It stays here after its commit, so its presence does not mean that
   * work is open; isPending tells that.
   */
  transition: SurfaceTransition | null = null;

  readonly #options: BrowserSurfaceOptions;
  readonly #host: HostBridge;
  readonly #stopListening: (() => void) | undefined;

  constructor(options: BrowserSurfaceOptions) {
    this.#options = options;
    this.#host = options.bridge ?? {};
    // Comes last, because the listener reads the options set above.
    this.#stopListening = this.#host.onSurfaceState?.((state) => this.acceptNativeCommit(state));
  }

  /** Takes a state that the host pushed. The push of a commit that this page asked for is not news. */
  acceptNativeCommit(state: SurfacePresentation) {
    const isSettled = state.committedTabId && !state.pending && !state.suspended;
    // While a request of this page is open, pushes are refused altogether. If the host went its
    // own way meanwhile, its answer is stale and #takeAnswer hands that state in again.
    if (!isSettled || state.settledTransition?.status === 'cancelled' || this.isPending()) return false;
    // Strictly newer: a push with the revision already remembered is the echo of an answer.
    if (!(state.revision > (this.committed?.revision ?? 0))) return false;

    // The end of an overlay changes no selection: the work that is bound to its epoch goes on.
    const isSame = isSameSelection(state, this.committed);
    // The comparison above has to come first, since this replaces the state it compares with.
    this.#remember(state);
    if (isSame) return true;
    // The host chose another page, so whatever was begun here loses its transition and its epoch
    // before the listener hears of the change.
    this.transition = null;
    this.#options.presentation.invalidate();
    this.#options.onCommitted?.(state, 'host');
    return true;
  }

  dispose() {
    this.#stopListening?.();
  }

  async begin({ tabId, documentKind = 'web', mode = 'native' }: SurfaceRequest) {
    // Epoch and transition are replaced before the first wait. From here on an earlier request is
    // no longer current, even if its token is still on the way.
    const epoch = this.#options.presentation.begin();
    const transition: SurfaceTransition = { epoch, token: '', tabId, documentKind, mode, settled: false };
    this.transition = transition;
    // The token stays empty, which later sends the commit through show or hide.
    if (!this.#host.beginSurfacePresentation) return transition;
    try {
      transition.token = (await this.#host.beginSurfacePresentation({ tabId, documentKind, mode })).token;
    } catch (failure) {
      // Left pending, it would keep this page from following the host.
      void this.cancel(transition);
      throw failure;
    }
    if (this.isCurrent(transition)) return transition;
    transition.settled = true;
    // Whoever replaced or cancelled this request during the wait saw an empty token and could not
    // give it back, so it is done here.
    void this.#cancelAtHost(transition);
    return null;
  }

  isCurrent(transition: SurfaceTransition | null | undefined) {
    // Both must hold: the object shows that no later request took its place, the epoch that nobody
    // invalidated the presentation.
    return transition === this.transition && this.#options.presentation.isCurrent(transition?.epoch);
  }

  /**
   * Fields left out of the filter match everything, so a call without arguments asks for any open
   * request.
   */
  isPending(filter: Partial<SurfaceRequest> = {}) {
    const { transition } = this;
    if (!transition || transition.settled || !this.isCurrent(transition)) return false;
    const members = ['tabId', 'documentKind', 'mode'] as const;
    return members.every((member) => filter[member] === undefined || filter[member] === transition[member]);
  }

  async commitNative(transition: SurfaceTransition, pageId: string, options: NativeCommitOptions = {}) {
    if (!this.isCurrent(transition)) return null;
    const { token, documentKind } = transition;
    const tabId = options.tabId || transition.tabId || pageId;
    // Asked anew each time: overlays open and close while the host works.
    const mayShow = () => options.resumeOverlay !== false && !this.#options.isOverlayBlocking?.();
    // The key is left out unless focus is to be withheld.
    const focus = options.focus === false || this.#options.keepsKeyboard?.() ? { focus: false } : {};
    const how = { bounds: options.bounds ?? this.#options.bounds(), resumeOverlay: mayShow(), ...focus };

    let page: CommittedPage | null | undefined;
    if (token && this.#host.commitSurfacePresentation) {
      const request = { token, tabId, documentKind, mode: 'native', pageId, ...how } as const;
      const answer = await this.#host.commitSurfacePresentation(request);
      // A refused or outdated commit publishes nothing; #takeAnswer has already settled the
      // request.
      if (!this.#takeAnswer(transition, answer)) return null;
      page = answer.page;
      // The overlay may have closed between the request and its answer. The page would then stay
      // suspended with nothing in front of it, so it is resumed before the commit is published.
      if (answer.presentation.suspended && mayShow()) page = (await this.resume(focus)) ?? page;
    } else {
      page = await this.#host.show?.({ id: pageId, ...how });
    }
    // Resuming and showing wait as well, and a newer request may have begun in that time.
    if (!this.isCurrent(transition)) return null;
    this.#publishCommit(transition, tabId, pageId);
    return page ?? { id: pageId };
  }

  async commitRenderer(transition: SurfaceTransition) {
    if (!this.isCurrent(transition)) return false;
    const { token, tabId, documentKind } = transition;
    if (token && this.#host.commitSurfacePresentation) {
      const request = { token, tabId, documentKind, mode: 'renderer' } as const;
      if (!this.#takeAnswer(transition, await this.#host.commitSurfacePresentation(request))) return false;
    } else if (this.#host.hide) {
      // Without a token the native page has to be hidden first. A host that offers neither way has
      // nothing to hide, and the commit is published at once.
      await this.clearOverlay();
      if (!this.isCurrent(transition)) return false;
    }
    this.#publishCommit(transition, tabId, '');
    return true;
  }

  presentNative(pageId: string, options: NativeCommitOptions & Pick<SurfaceRequest, 'documentKind'> = {}) {
    const request = { tabId: options.tabId || pageId, documentKind: options.documentKind ?? 'web' };
    return this.#present(request, (transition) => this.commitNative(transition, pageId, options));
  }

  async presentRenderer({ tabId, documentKind = 'workspace' }: Omit<SurfaceRequest, 'mode'>) {
    const request = { tabId, documentKind, mode: 'renderer' } as const;
    // Null from a replaced request and false from a refused commit both become false.
    return (await this.#present(request, (transition) => this.commitRenderer(transition))) === true;
  }

  async suspend(reason = 'overlay') {
    if (!this.#host.suspendSurfacePresentation) return (await this.#host.hide?.({ overlay: true })) ?? null;
    const answer = await this.#host.suspendSurfacePresentation({ reason });
    // Only remembered, without onCommitted: covering a page does not change the selection.
    this.#remember(answer.presentation);
    return answer;
  }

  async clearOverlay() {
    return this.#host.hide?.({ clearOverlay: true });
  }

  async resume({ focus = true }: { readonly focus?: boolean } = {}) {
    const bounds = this.#options.bounds();
    // The host sees a focus key only when it is false.
    const answer = await this.#host.resumeSurfacePresentation?.({ bounds, ...(!focus && { focus }) });
    if (answer) this.#remember(answer.presentation);
    return answer?.page ?? null;
  }

  async resize(pageId: string, bounds: ViewBounds = this.#options.bounds()) {
    if (this.#host.resizeSurfacePresentation)
      return (await this.#host.resizeSurfacePresentation({ pageId, bounds })).ok;
    await this.#host.resize?.({ id: pageId, bounds });
    return true;
  }

  /**
   * Settles the request before the host is asked, so pushes are followed again at once. Without a
   * token there is nothing to give back and the result is true; otherwise it tells whether the
   * host agreed.
   */
  async cancel(transition: SurfaceTransition | null = this.transition) {
    if (!transition) return false;
    transition.settled = true;
    // A later request may have taken the place already, and it must stay.
    if (transition === this.transition) this.transition = null;
    if (!transition.token) return true;
    const answer = await this.#cancelAtHost(transition);
    if (answer?.ok) this.#remember(answer.presentation);
    return answer?.ok === true;
  }

  invalidate() {
    const dropped = this.transition;
    this.transition = null;
    this.#options.presentation.invalidate();
    // A settled request was committed, refused or cancelled already, so its token is not cancelled
    // again.
    if (dropped && !dropped.settled) void this.#cancelAtHost(dropped);
  }

  async #present<Result>(request: SurfaceRequest, commit: (begun: SurfaceTransition) => Promise<Result>) {
    // Outside the try, because begin cleans up after its own failure.
    const transition = await this.begin(request);
    if (!transition) return null;
    try {
      return await commit(transition);
    } catch (failure) {
      await this.cancel(transition);
      throw failure;
    }
  }

  /** Whether the host took the commit, and it is still wanted. */
  #takeAnswer(transition: SurfaceTransition, answer: SurfaceResult): boolean {
    if (answer.ok && !answer.stale && this.isCurrent(transition)) {
      this.#remember(answer.presentation);
      return true;
    }
    // Has to precede the next step: acceptNativeCommit refuses every state while this request
    // counts as pending.
    transition.settled = true;
    // The host may have presented a page of its own, whose push came while the request was open.
    if (answer.stale) this.acceptNativeCommit(answer.presentation);
    return false;
  }

  #publishCommit(transition: SurfaceTransition, tabId: string, pageId: string): void {
    // After a commit by token this is the host's answer, already remembered, so its revision and
    // settled transition carry over. Later pushes are compared with those.
    const former = this.committed ?? NOTHING_COMMITTED;
    // A renderer document has the empty page id and is never suspended; a native page keeps what
    // the host last said.
    const suspended = pageId !== '' && former.suspended;
    const modeOfPage = suspended ? 'suspended' : 'native';
    transition.settled = true;
    this.committed = Object.freeze({
      ...former,
      desiredTabId: tabId,
      committedTabId: tabId,
      documentKind: transition.documentKind,
      nativePageId: pageId,
      mode: pageId ? modeOfPage : 'renderer',
      suspended,
      pending: null,
    });
    this.#options.onCommitted?.(this.committed, 'page');
  }

  /** Answers and pushes cross: an older state never replaces a newer one. */
  #remember(state: SurfacePresentation): void {
    // An equal revision may replace the state, unlike in acceptNativeCommit. The copy keeps the
    // freeze away from the caller's object.
    if (state.revision >= (this.committed?.revision ?? 0)) this.committed = Object.freeze({ ...state });
  }

  async #cancelAtHost({ token }: SurfaceTransition): Promise<SurfaceResult | undefined> {
    // A failed cancellation becomes undefined, because several callers don't wait for it and
    // nobody would catch the rejection.
    return token ? this.#host.cancelSurfacePresentation?.(token).catch(() => undefined) : undefined;
  }
}

/**
 * The token tells a resumed page from one selected anew: tab "a" with token "a" at revisions 2 and
 * 3 is one selection, while the same tab under another token is a new one. Without a token two
 * states never count as the same.
 */
function isSameSelection(state: SurfacePresentation, known: SurfacePresentation | null): boolean {
  const token = state.settledTransition?.token;
  return (
    state.committedTabId === known?.committedTabId &&
    state.nativePageId === known.nativePageId &&
    state.documentKind === known.documentKind &&
    Boolean(token) &&
    token === known.settledTransition?.token
  );
}
