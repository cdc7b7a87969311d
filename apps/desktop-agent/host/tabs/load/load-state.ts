import { scheduleQuietly } from '#common/schedule.ts';
import { isOneOf } from '#shared/checks.ts';
import { BLANK_URL, isWebUrl } from '#shared/tabs/addresses.ts';
import type { LoadPhase, LoadStateSnapshot } from '#shared/tabs/pages.ts';
import {
  createBrowserNetworkRecovery,
  type LoadingPage,
  type NetworkRecoveryOptions,
  sameDocumentUrl,
} from './network-recovery.ts';

/** The engine's code for a navigation that another one, or a download, took the place of. */
export const ABORTED_LOAD = -3;

/** How long a page may take before the person is offered a way out. Time alone never fails a load. */
export const WAITING_AFTER_MS = 15_000;

/**
 * How long the person must have stopped typing before the offer is shown: it covers the page. Whoever types
 * in it meanwhile would lose what they type next.
 */
const TYPING_PAUSE_MS = 2_000;

/** The phases in which the end of loading says nothing new. */
const SETTLED_PHASES: readonly LoadPhase[] = ['failed', 'ready', 'download', 'renderer-exited'];

/** The phases in which a document was asked for, and has not come yet. */
const ON_THE_WAY: readonly LoadPhase[] = ['loading', 'waiting', 'unresponsive'];

/** What a tab's page is doing, told by the engine's events alone. Addresses are the engine's. */
export interface LoadState {
  snapshot(): LoadStateSnapshot;
  /** Where the tab was going while it waits for the network, else the empty text. */
  recoveryDestination(): string;
  /** Where the tab was going, but only when asking for it again is safe. */
  retryDestination(): string;
  /** Where the tab was going when its page's process died, if it was and asking for that again is safe. */
  cutOffDestination(): string;
  /** Whether this is the document that the latest navigation waits for. */
  acceptsCommit(url: string): boolean;
  isCurrentDocument(): boolean;
  /** Back or Forward leads to a document that has not come yet. */
  isReturning(): boolean;
  cancelRecovery(): void;
  /** The tab has no document: its first load ended without one, or only the person may load its page again. */
  offerReload(phase?: 'stopped' | 'form-answer'): void;
  /** True when the download is what became of the latest navigation. The tab keeps the page that it had. */
  acceptDownload(urlChain: readonly string[]): boolean;
  /** Dismisses the offer of recovery, if it is still that navigation's. */
  keepWaiting(navigation: number | undefined): boolean;
  /** A question of the server's, such as to sign in: the page isn't late as long as the person has it before them. */
  whileAnswering<Answer>(answer: Promise<Answer>): Promise<Answer>;
}

export interface LoadStateOptions {
  readonly changed: (snapshot: LoadStateSnapshot) => void;
  readonly failureIsCurrent: (url: string) => boolean;
  readonly rendererExitIsExpected: () => boolean;
  /** Only for websites. */
  readonly networkRecovery?: Omit<NetworkRecoveryOptions, 'changed'> | undefined;
}

export function createBrowserLoadState(view: LoadingPage, options: LoadStateOptions): LoadState {
  let current: LoadStateSnapshot = { navigation: 0, phase: 'ready', recoveryRequired: false };
  let expectedUrl = '';
  let committed = false;
  let isStep = false;
  let keepsWaiting = false;
  let phaseBeforeHang: LoadPhase = 'ready';
  let cancelWaiting = () => {};
  let typedAt = -Infinity;
  let cutOffUrl = '';

  const recovery =
    options.networkRecovery &&
    createBrowserNetworkRecovery(view, { ...options.networkRecovery, changed: offerRecovery });

  function publish(phase: LoadPhase, more: Partial<LoadStateSnapshot> = {}): void {
    if (view.state.closed) return;
    current = Object.freeze({ navigation: current.navigation, phase, recoveryRequired: false, ...more });
    options.changed(current);
  }

  function offerRecovery(phase: LoadPhase): void {
    publish(phase, { recoveryRequired: true });
  }

  function offerWaiting(): void {
    if (current.phase !== 'loading' && current.phase !== 'network-retrying') return;
    const pauseMs = typedAt + TYPING_PAUSE_MS - performance.now();
    if (pauseMs > 0) cancelWaiting = scheduleQuietly(offerWaiting, pauseMs);
    else offerRecovery('waiting');
  }

  async function whileAnswering<Answer>(answer: Promise<Answer>): Promise<Answer> {
    const { navigation } = current;
    cancelWaiting();
    try {
      return await answer;
    } finally {
      if (navigation === current.navigation) cancelWaiting = scheduleQuietly(offerWaiting, WAITING_AFTER_MS);
    }
  }

  function stopWatching(): void {
    recovery?.stop();
    cancelWaiting();
  }

  const acceptsCommit = (url: string) => sameDocumentUrl(url, expectedUrl);
  const isCurrentDocument = () => committed && acceptsCommit(view.state.url);
  const recoveryDestination = () => (isNetworkPhase(current.phase) ? expectedUrl : '');

  function cancelRecovery(): void {
    recovery?.stop();
    if (current.recoveryRequired && isNetworkPhase(current.phase)) offerRecovery('network-failed');
  }

  function keepWaiting(navigation: number | undefined): boolean {
    const { phase, recoveryRequired } = current;
    if (view.state.closed || navigation !== current.navigation) return false;
    if (!recoveryRequired || phase === 'renderer-exited') return false;
    keepsWaiting = true;
    recovery?.stop();
    publish(phase);
    return true;
  }

  function acceptDownload(urlChain: readonly string[]): boolean {
    if (view.state.closed || committed || !urlChain.some(acceptsCommit)) return false;
    stopWatching();
    expectedUrl = view.state.url;
    committed = expectedUrl !== '' && expectedUrl !== BLANK_URL;
    publish('download');
    return true;
  }

  view.on('navigation-started', ({ url, mainFrame, inPage, returning }) => {
    if (!mainFrame || inPage) return;
    cancelWaiting();
    expectedUrl = url;
    committed = false;
    isStep = returning;
    cutOffUrl = '';
    keepsWaiting = false;
    const navigation = current.navigation + 1;
    if (recovery?.navigationStarted(url)) publish('network-retrying', { navigation, recoveryRequired: true });
    else publish(isWebUrl(url) ? 'loading' : 'ready', { navigation });
    if (!isWebUrl(url)) return;
    cancelWaiting = scheduleQuietly(offerWaiting, WAITING_AFTER_MS);
  });
  view.on('redirected', ({ url, mainFrame }) => {
    if (!mainFrame) return;
    expectedUrl = url;
    recovery?.redirected(url);
  });
  view.on('committed', ({ url, mainFrame }) => {
    if (!mainFrame || !acceptsCommit(url)) return;
    committed = true;
    stopWatching();
    publish('document');
  });
  view.on('navigated-in-page', ({ url, mainFrame }) => {
    // A navigation that came to nothing has left the old document there, which goes on changing its address.
    if (!mainFrame || !(committed || current.phase === 'stopped')) return;
    committed = true;
    expectedUrl = url;
  });
  view.on('loaded', ({ mainFrame }) => {
    if (!mainFrame || !isCurrentDocument()) return;
    cancelWaiting();
    publish('ready');
  });
  view.on('loading', (loading) => {
    if (loading) return;
    cancelWaiting();
    // One that has stopped before may offer a reload by now.
    const isSettled = current.phase === 'stopped' || SETTLED_PHASES.includes(current.phase);
    if (isSettled || isNetworkPhase(current.phase)) return;
    // Without a page there is nothing else to see.
    const { url } = view.state;
    publish('stopped', { recoveryRequired: (url === '' || url === BLANK_URL) && isWebUrl(expectedUrl) });
  });
  view.on('load-failed', ({ code, url, mainFrame }) => {
    if (!mainFrame || current.phase === 'renderer-exited' || !options.failureIsCurrent(url)) return;
    if (url && expectedUrl && !acceptsCommit(url)) return;
    if (code === ABORTED_LOAD) return cancelRecovery();
    cancelWaiting();
    if (!recovery?.failed(code, url)) publish('failed');
  });
  view.on('unresponsive', () => {
    if (current.phase === 'unresponsive') return;
    phaseBeforeHang = current.phase;
    offerRecovery('unresponsive');
  });
  view.on('responsive', () => {
    if (current.phase !== 'unresponsive') return;
    const phase = phaseBeforeHang === 'loading' ? 'waiting' : phaseBeforeHang;
    publish(phase, { recoveryRequired: isNetworkPhase(phase) || (phase === 'waiting' && !keepsWaiting) });
  });
  view.on('crashed', ({ reason }) => {
    stopWatching();
    if (options.rendererExitIsExpected() || reason === 'clean-exit') return;
    const isOnItsWay = isOneOf(current.phase, ON_THE_WAY) || isNetworkPhase(current.phase);
    // The answer to a form can't be asked for again: there the tab is still where it was.
    cutOffUrl = !committed && isOnItsWay && recovery?.canRetryGet() ? expectedUrl : '';
    committed = false;
    publish('renderer-exited', { recoveryRequired: true, rendererReason: reason || 'unknown' });
  });
  view.on('key', ({ type, key }) => {
    if (type !== 'keyDown') return;
    typedAt = performance.now();
    if (key === 'Escape') cancelRecovery();
  });
  view.on('closed', stopWatching);

  return Object.freeze({
    snapshot: () => current,
    recoveryDestination,
    retryDestination: () => (recovery?.canRetryGet() ? recoveryDestination() : ''),
    cutOffDestination: () => cutOffUrl,
    acceptsCommit,
    isCurrentDocument,
    isReturning: () => isStep && !committed && view.state.loading,
    cancelRecovery,
    offerReload: (phase: LoadPhase = 'stopped') => offerRecovery(phase),
    acceptDownload,
    keepWaiting,
    whileAnswering,
  });
}

function isNetworkPhase(phase: LoadPhase): boolean {
  return phase.startsWith('network-');
}
