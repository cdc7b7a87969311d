import { errorCode, failureFacts } from '#shared/coded-error.ts';
import { ensureHostedAccess } from '../hosted/access/ensure-hosted-access.ts';
import { type BrowserOffer, readBrowserOfferPolicy } from '../hosted/credits/browser-offer.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable, type Route } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { failureStatus } from './failure-status.ts';

const WAITING_CODES = ['ACCOUNT_ACCESS_PENDING', 'SECURE_STORAGE_SETUP_REQUIRED', 'RUNTIME_NOT_READY'];
const FINAL_STATUSES = [401, 403, 404, 429];
const OFFER_HOLDS_MS = 60_000;

/** The monthly credits for being the default browser. */
export function createBrowserRewardRouteHandler({
  billing,
  hostedServices,
  hostRequests,
}: Pick<RuntimeServices, 'billing' | 'hostedServices' | 'hostRequests'>): RouteHandler {
  /** How the default browser stands. Credits depend on it, so the system is asked and not the caller. */
  async function observe(): Promise<string> {
    const status = await hostRequests.readNativeDefaultBrowserStatus();
    if (!status?.available || status.isDefault === null) return 'unknown';
    return status.isDefault ? 'eligible' : 'ineligible';
  }

  let lastOffer: { readonly offer: BrowserOffer; readonly until: number } | undefined;

  /**
   * The offer as it was read last. The host asks every second for as long as an account's access is awaited;
   * the service need not hear of it.
   */
  async function currentOffer(): Promise<BrowserOffer | null> {
    if (lastOffer && Date.now() < lastOffer.until) return lastOffer.offer;
    const offer = await readBrowserOfferPolicy();
    lastOffer = offer ? { offer, until: Date.now() + OFFER_HOLDS_MS } : undefined;
    return offer;
  }

  const answer: Route<'POST /api/billing/default-browser'> = async (request, reply) => {
    try {
      await ensureHostedAccess(hostedServices, { existingOnly: true });
      const { observation, expectedAccountId } = readJsonRequest(request, 2048);
      const isReport = request.method === 'POST' && observation !== undefined;
      const report = isReport ? { observation: await observe(), expectedAccountId } : undefined;
      sendJson(reply, 200, { ok: true, result: await billing.billingRequest('/default-browser', report) });
    } catch (error) {
      const code = errorCode(error) || 'REWARDS_UNAVAILABLE';
      const waiting = WAITING_CODES.includes(code);
      const status = waiting ? 409 : failureStatus(error, 503);
      const isFinal = failureFacts(error).automaticRetryAllowed === false || FINAL_STATUSES.includes(status);
      sendJson(reply, status, {
        ok: false,
        error: waiting ? '' : rewardFailureText(code),
        code,
        waiting,
        displayOffer: await currentOffer(),
        automaticRetryAllowed: waiting || !isFinal,
      });
    }
  };

  return createRouteTable({
    'GET /api/billing/default-browser': (request, reply, rest) => answer(request, reply, rest),
    'POST /api/billing/default-browser': answer,
  });
}

function rewardFailureText(code: string): string {
  return code === 'AUTH_SESSION_REVOKED'
    ? 'Restore account access in Profile to check your monthly credits.'
    : 'We couldn’t check your monthly credits. We’ll try again when you’re connected.';
}
