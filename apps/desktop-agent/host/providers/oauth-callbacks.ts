// A provider ends an authorization by sending the tab to the runtime. The host asks that address itself, so that its
// code is in no tab and no history, and tells the UI only how it went.
import type { OAuthOutcome } from '#shared/tabs/pages.ts';
import type { SignInJourneys } from '../privacy/contract.ts';
import type { Tab, Tabs } from '../tabs/contract.ts';

const REQUEST_LIMIT_MS = 60_000;
const PROVIDER_AT = new Map([
  ['/api/connections/google-calendar/callback', 'google_workspace'],
  ['/api/connections/provider/callback', 'connected_provider'],
]);

export interface OAuthCallback {
  readonly url: string;
  readonly provider: string;
}

/** The provider whose callback the address is, of whatever runtime. */
function callbackProvider(url: URL | null): string | undefined {
  if (url?.protocol !== 'http:' || !['127.0.0.1', 'localhost'].includes(url.hostname)) return undefined;
  return PROVIDER_AT.get(url.pathname);
}

export function orvanOAuthCallback(
  address: string,
  runtimeUrl: string | null | undefined,
): OAuthCallback | null {
  const url = URL.parse(address);
  const provider = callbackProvider(url);
  return url && provider && url.origin === URL.parse(runtimeUrl ?? '')?.origin
    ? { url: url.href, provider }
    : null;
}

export async function completeOAuthCallbackRequest({ url, provider }: OAuthCallback): Promise<OAuthOutcome> {
  try {
    const response = await fetch(url, { redirect: 'manual', signal: AbortSignal.timeout(REQUEST_LIMIT_MS) });
    await response.body?.cancel();
    const state = response.headers.get('x-orvan-connection-state');
    if (state === 'connected' && response.ok) return { ok: true, provider };
    return { ok: false, provider, reason: state === 'expired' || state === 'cancelled' ? state : 'error' };
  } catch {
    return { ok: false, provider, reason: 'unavailable' };
  }
}

/** Gives what takes a callback address away from a tab. A tab completes one at a time, and none after a success. */
export function createOAuthInterceptor(
  tabs: Pick<Tabs, 'emitState'>,
  signIns: Pick<SignInJourneys, 'token' | 'finish'>,
  runtimeUrl: () => string | null | undefined,
) {
  const taken = new WeakSet<Tab>();

  async function completeOAuthCallback(tab: Tab, outcome: Promise<OAuthOutcome>): Promise<void> {
    taken.add(tab);
    // The tab stays at the provider, where a new sign-in may begin meanwhile.
    const signIn = signIns.token(tab.view);
    tabs.emitState(tab, { loading: true });
    const oauthCallback = await outcome;
    if (oauthCallback.ok) signIns.finish(tab.view, signIn);
    else taken.delete(tab);
    tabs.emitState(tab, { loading: false, oauthCallback });
  }

  return function handleOAuthCallback(tab: Tab, url: string): boolean {
    const provider = callbackProvider(URL.parse(url));
    if (!provider) return false;
    if (taken.has(tab)) return true;
    const callback = orvanOAuthCallback(url, runtimeUrl());
    // A runtime that starts anew has another port and knows no earlier sign-in. Who listens at the old one must not get its code.
    const expired: OAuthOutcome = { ok: false, provider, reason: 'expired' };
    void completeOAuthCallback(
      tab,
      callback ? completeOAuthCallbackRequest(callback) : Promise.resolve(expired),
    );
    return true;
  };
}
