// What the Cookie Agent asks the hosted AI, and whether it may.
import type { AIOperationFacts } from '#shared/ai/operations.ts';
import { failureFacts } from '#shared/coded-error.ts';
import { withRequestCancellation } from '../execution/request-cancellation.ts';
import { ensureHostedAccess } from '../hosted/access/ensure-hosted-access.ts';
import type { Credentials } from '../hosted/credentials/credentials.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';

const QUESTION_BODY_LIMIT_BYTES = 64 * 1024;
const ROLES_BODY_LIMIT_BYTES = 32 * 1024;
/** The longest body of an instruction to the Cookie Agent: it carries all of the person's cookie settings. */
export const INSTRUCTION_BODY_LIMIT_BYTES = 320 * 1024;

export function createCookieRouteHandler({
  ai,
  hostedServices,
  credentials,
}: Pick<RuntimeServices, 'ai' | 'hostedServices'> & {
  readonly credentials: Pick<Credentials, 'secureStorageSetupStatus' | 'requestSecureStorageAccess'>;
}): RouteHandler {
  /**
   * Asks the hosted AI. Null whenever there is no answer that can be trusted. What happens in the background
   * never asks the person for access.
   */
  async function ask(question: () => Promise<unknown>, { interactive = false } = {}) {
    const result = await ensureHostedAccess(hostedServices, { interactive }).then(question, () => null);
    return { ok: true as const, result: result ?? null };
  }

  return createRouteTable({
    async 'GET /api/cookies/ai-access'(_, reply) {
      const { enabled } = await credentials.secureStorageSetupStatus().catch(() => ({ enabled: false }));
      sendJson(reply, 200, { ok: true, enabled: enabled === true });
    },
    async 'POST /api/cookies/ai-access'(_, reply) {
      try {
        await credentials.requestSecureStorageAccess();
        sendJson(reply, 200, { ok: true, enabled: true });
      } catch (error) {
        const { status, code, message, secureStorageRecoveryAction } = failureFacts(error);
        sendJson(reply, status || 409, {
          ok: false,
          enabled: false,
          error: message || 'Secure storage access could not be granted.',
          ...(code && { code }),
          ...(secureStorageRecoveryAction && { secureStorageRecoveryAction }),
        });
      }
    },
    async 'POST /api/cookies/classify-sites'(request, reply) {
      const { policy, sites } = readJsonRequest(request, QUESTION_BODY_LIMIT_BYTES);
      const facts = { policy, sites } as AIOperationFacts<'classifyCookieSites'>;
      sendJson(reply, 200, await ask(() => ai.classifyCookieSites(facts)));
    },
    async 'POST /api/cookies/consent-control'(request, reply) {
      const { dialogText, controls } = readJsonRequest(request, QUESTION_BODY_LIMIT_BYTES);
      const facts = { dialogText, controls } as AIOperationFacts<'chooseCookieConsentControl'>;
      sendJson(reply, 200, await ask(() => ai.chooseCookieConsentControl(facts)));
    },
    async 'POST /api/cookies/cookie-roles'(request, reply) {
      const { site, names, traits } = readJsonRequest(request, ROLES_BODY_LIMIT_BYTES);
      const facts = { site, names, traits } as AIOperationFacts<'classifyCookieRoles'>;
      sendJson(reply, 200, await ask(() => ai.classifyCookieRoles(facts)));
    },
    async 'POST /api/cookies/instruction'(request, reply) {
      const { message, current } = readJsonRequest(request, INSTRUCTION_BODY_LIMIT_BYTES);
      const facts = { message, current } as AIOperationFacts<'interpretCookieInstruction'>;
      // The person may stop it.
      const interpret = () =>
        withRequestCancellation(request.signal, () => ai.interpretCookieInstruction(facts));
      sendJson(reply, 200, await ask(interpret, { interactive: true }));
    },
  });
}
