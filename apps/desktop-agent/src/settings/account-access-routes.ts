import { errorMessage } from '#shared/coded-error.ts';
import type { ApiFailure } from '#shared/contracts/routes.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { failureStatus } from './failure-status.ts';

const BODY_LIMIT = 2048;

/** Routes to get the account back on a device that has lost it, and to forget the device's access. */
export function createAccountAccessRouteHandler({
  rootDir,
  hostedAccount,
  hostedSession,
  recordHostedAccessFailure,
}: Pick<
  RuntimeServices,
  'rootDir' | 'hostedAccount' | 'hostedSession' | 'recordHostedAccessFailure'
>): RouteHandler {
  async function recoveryFailure(error: unknown): Promise<ApiFailure> {
    const { message, code } = await recordHostedAccessFailure(rootDir, error, { stage: 'account_recovery' });
    return { ok: false, error: message, code };
  }

  return createRouteTable({
    async 'POST /api/account/recovery/request'(request, reply) {
      try {
        const result = await hostedAccount.requestDeviceRecovery(readJsonRequest(request, BODY_LIMIT).email);
        sendJson(reply, 200, { ok: true, result });
      } catch (error) {
        sendJson(reply, failureStatus(error, 503), await recoveryFailure(error));
      }
    },

    async 'POST /api/account/recovery/complete'(request, reply) {
      try {
        const result = await hostedAccount.completeDeviceRecovery(readJsonRequest(request, BODY_LIMIT));
        sendJson(reply, 200, { ok: true, result });
      } catch (error) {
        sendJson(reply, failureStatus(error, 503), await recoveryFailure(error));
      }
    },

    'POST /api/release/reset-access': (_request, reply) =>
      hostedSession.resetBrokerAccess({ deleteCredentials: true }).then(
        () => sendJson(reply, 200, { ok: true, reset: true }),
        (error) => sendJson(reply, 500, { ok: false, error: errorMessage(error) }),
      ),
  });
}
