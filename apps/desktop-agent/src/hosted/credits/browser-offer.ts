import { isIntegerWithin, membersOf, type Unread } from '#shared/checks.ts';
import type { HostedReplies } from '#shared/contracts/hosted-replies.ts';
import { getAIBrokerConfig, serviceAddress } from '../broker-config.ts';

/** What the user is offered for making the application the default browser. For display alone: it grants nothing. */
export interface BrowserOffer {
  readonly enabled: boolean;
  readonly increaseCredits: number;
}

type OfferReply = { readonly ok: boolean } & HostedReplies['GET /public/v1/default-browser-offer'];

const TIMEOUT_MS = 3000;
const MOST_CREDITS = 1_000_000;

/** The offer for making this the default browser. Null when there is none that can be shown. */
export async function readBrowserOfferPolicy(
  baseURL = getAIBrokerConfig().baseURL,
): Promise<BrowserOffer | null> {
  const url = URL.parse(`${serviceAddress(baseURL)}/public/v1/default-browser-offer`);
  if (!url) return null;
  try {
    const response = await fetch(url, { cache: 'no-store', signal: AbortSignal.timeout(TIMEOUT_MS) });
    const { ok, offer } = membersOf((await response.json()) as Unread<OfferReply>);
    const { enabled, increaseCredits } = membersOf(offer);
    const isOffer =
      response.ok &&
      ok === true &&
      typeof enabled === 'boolean' &&
      isIntegerWithin(increaseCredits, 0, MOST_CREDITS);
    return isOffer ? { enabled, increaseCredits } : null;
  } catch {
    return null;
  }
}
