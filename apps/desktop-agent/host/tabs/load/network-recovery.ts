import { scheduleQuietly } from '#common/schedule.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { LoadPhase } from '#shared/tabs/pages.ts';
import { isBrowserConnectivityFailure } from '#shared/web/connectivity.ts';
import type { PageView } from '#shell/types/index.ts';

const RETRY_DELAY_MS = 1_000;

/** What following a load needs of a view. */
export type LoadingPage = Pick<PageView, 'on' | 'state' | 'load'>;

type RecoveryPhase = Extract<LoadPhase, `network-${string}`>;

export interface NetworkRecoveryOptions {
  readonly changed: (phase: RecoveryPhase) => void;
  /** Whether the person is looking at the tab. */
  readonly isActive: () => boolean;
  readonly isOnline: () => boolean;
}

/**
 * Asks again for a page that a lost connection kept away: once for each navigation, only for the tab in front, and
 * only when nothing but GET was sent for it.
 */
export interface NetworkRecovery {
  canRetryGet(): boolean;
  /** True when this is the recovery's own retry. */
  navigationStarted(url: string): boolean;
  redirected(url: string): void;
  /** True when the failure is the recovery's to deal with. */
  failed(code: number, url: string): boolean;
  stop(): void;
}

export function createBrowserNetworkRecovery(
  view: LoadingPage,
  { changed, isActive, isOnline }: NetworkRecoveryOptions,
): NetworkRecovery {
  let destination = '';
  /** The method of the request for the destination. Empty until that has been seen. */
  let method = '';
  /**
   * Whether asking again could do harm. Stays set over redirects: the page after a form's answer is no
   * harmless one to ask for.
   */
  let isUnsafe = false;
  let hasRetried = false;
  let retryIsStarting = false;
  let phase: RecoveryPhase | undefined;
  let cancelRetry = () => {};

  view.on('document-requested', (request) => {
    if (!request.mainFrame || !sameDocumentUrl(request.url, destination)) return;
    method = request.method;
    isUnsafe ||= method !== 'GET';
  });

  const canRetryGet = () => method === 'GET' && !isUnsafe;

  function announce(next: RecoveryPhase): void {
    if (phase === next) return;
    phase = next;
    changed(next);
  }

  function stop(): void {
    cancelRetry();
    retryIsStarting = false;
    phase = undefined;
  }

  function goTo(url: string): void {
    destination = url;
    method = '';
  }

  function navigationStarted(url: string): boolean {
    const isAutomatic = retryIsStarting && sameDocumentUrl(url, destination);
    stop();
    if (!isAutomatic) {
      hasRetried = false;
      isUnsafe = false;
    }
    goTo(url);
    return isAutomatic;
  }

  function failed(code: number, url: string): boolean {
    if (!isBrowserConnectivityFailure(code) || !sameDocumentUrl(url, destination)) {
      stop();
      return false;
    }
    if (phase) return true;
    if (!canRetryGet() || !isWebUrl(destination)) announce('network-review');
    else if (hasRetried || !isActive()) announce('network-failed');
    else retryLater(isOnline() ? 'network-retrying' : 'network-waiting');
    return true;
  }

  function retryLater(meanwhile: RecoveryPhase): void {
    cancelRetry = scheduleQuietly(retry, RETRY_DELAY_MS);
    announce(meanwhile);
  }

  async function retry(): Promise<void> {
    if (!isActive()) return announce('network-failed');
    if (!isOnline()) return retryLater('network-waiting');
    if (view.state.loading) return retryLater(phase ?? 'network-retrying');
    hasRetried = true;
    retryIsStarting = true;
    announce('network-retrying');
    await view.load(destination).catch(() => {});
    // A retry that has begun is told of by the page's events, like any other navigation.
    if (!retryIsStarting) return;
    retryIsStarting = false;
    announce('network-failed');
  }

  return Object.freeze({ canRetryGet, navigationStarted, redirected: goTo, failed, stop });
}

/** Whether two addresses name one document. The engine leaves fragment and login out of some of its events. */
export function sameDocumentUrl(one: string, other: string): boolean {
  return one === other || documentUrl(one) === documentUrl(other);
}

function documentUrl(address: string): string {
  const url = URL.parse(address);
  return url ? Object.assign(url, { hash: '', username: '', password: '' }).href : address;
}
