import type { JsonRecord } from '#shared/checks.ts';
import { codedError, failureFacts } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { createAccountRequests } from '../account/account-requests.ts';
import { brokerReplyError } from '../broker-reply.ts';
import type { LocalIdentity } from '../session/local-identity.ts';

/** Asks the billing side of the hosted service: tells it something with a body, reads without one. */
export type BillingRequest = (route: `/${string}`, body?: object) => Promise<JsonRecord>;

export function createBillingRequests(
  env: EnvironmentVariables,
  identity: Pick<LocalIdentity, 'getLocalIdentityHeaders'>,
): BillingRequest {
  const requestAccount = createAccountRequests(env, identity);

  /** The service knows a reservation by its id, so asking again does no harm where the reply was lost. */
  return async function billingRequest(route, body) {
    const request = { method: body ? 'POST' : 'GET', body, identify: true } as const;
    try {
      return await ask(route, request);
    } catch (error) {
      if (isRefusal(error)) throw error;
      return ask(route, request);
    }
  };

  async function ask(route: string, request: Parameters<typeof requestAccount>[1]): Promise<JsonRecord> {
    const reply = await requestAccount(`/usage/v1/billing${route}`, request);
    if (!reply) {
      throw codedError('ACCOUNT_ACCESS_PENDING', 'Account access is waiting for setup.', { status: 409 });
    }
    if (reply.ok) return reply.body;
    // Not the service's own answer, whatever its status.
    if (!reply.isJson) throw new Error(UNAVAILABLE);
    throw brokerReplyError(reply, UNAVAILABLE);
  }
}

const UNAVAILABLE = 'Billing is unavailable.';

function isRefusal(error: unknown): boolean {
  const { status } = failureFacts(error);
  return status !== undefined && status < 500;
}
