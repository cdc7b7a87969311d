import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { LoadPhase, LoadStateSnapshot } from '#shared/tabs/pages.ts';
import type { PageView } from '#shell/types/index.ts';

/** The engine's code for a navigation that another one, or a download, took the place of. */
export const ABORTED_LOAD = -3;

/** What a tab's page is doing, told by the engine's events alone. Addresses are the engine's. */
export interface LoadState {
  snapshot(): LoadStateSnapshot;
  /** Where the tab was going while it waits for the network, else the empty text. */
  recoveryDestination(): string;
  /** The same, but only when asking for it again is safe. */
  retryDestination(): string;
  /** Whether this is the document that the latest navigation waits for. */
  acceptsCommit(url: string): boolean;
  isCurrentDocument(): boolean;
  cancelRecovery(): void;
  /** Dismisses the offer of recovery, if it is still that navigation's. */
  keepWaiting(navigation: number | undefined): boolean;
}

export interface LoadStateOptions {
  readonly changed: (snapshot: LoadStateSnapshot) => void;
  readonly failureIsCurrent: (url: string) => boolean;
  readonly rendererExitIsExpected: () => boolean;
  /** Only for websites. */
  readonly networkRecovery?: { readonly isActive: () => boolean } | undefined;
}

export function createBrowserLoadState(view: PageView, options: LoadStateOptions): LoadState {
  let current: LoadStateSnapshot = { navigation: 0, phase: 'ready', recoveryRequired: false };
  let expectedUrl = '';
  let committed = false;

  function publish(phase: LoadPhase, more: Partial<LoadStateSnapshot> = {}): void {
    current = { navigation: current.navigation, phase, recoveryRequired: false, ...more };
    options.changed(current);
  }

  const acceptsCommit = (url: string) => url === expectedUrl;
  const isCurrentDocument = () => committed && acceptsCommit(view.state.url);

  view.on('navigation-started', ({ url, mainFrame, inPage }) => {
    if (!mainFrame || inPage) return;
    expectedUrl = url;
    committed = false;
    publish(isWebUrl(url) ? 'loading' : 'ready', { navigation: current.navigation + 1 });
  });
  view.on('redirected', ({ url, mainFrame }) => {
    if (mainFrame) expectedUrl = url;
  });
  view.on('committed', ({ url, mainFrame }) => {
    if (!mainFrame) return;
    expectedUrl = url;
    committed = true;
    publish('document');
  });
  view.on('navigated-in-page', ({ url, mainFrame }) => {
    if (mainFrame && committed) expectedUrl = url;
  });
  view.on('loaded', ({ mainFrame }) => {
    if (mainFrame && isCurrentDocument()) publish('ready');
  });
  view.on('loading', (loading) => {
    if (!loading && ['loading', 'document'].includes(current.phase)) publish('stopped');
  });
  view.on('load-failed', ({ code, url, mainFrame }) => {
    if (mainFrame && code !== ABORTED_LOAD && options.failureIsCurrent(url)) publish('failed');
  });
  view.on('crashed', ({ reason }) => {
    if (options.rendererExitIsExpected()) return;
    committed = false;
    publish('renderer-exited', { recoveryRequired: true, rendererReason: reason || 'unknown' });
  });

  return Object.freeze({
    snapshot: () => current,
    recoveryDestination: () => '',
    retryDestination: () => '',
    acceptsCommit,
    isCurrentDocument,
    cancelRecovery() {},
    keepWaiting: () => false,
  });
}
