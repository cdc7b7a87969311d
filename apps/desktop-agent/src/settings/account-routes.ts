import { textOf } from '#shared/checks.ts';
import { errorMessage, failureFacts } from '#shared/coded-error.ts';
import type { ApiFailure } from '#shared/contracts/routes.ts';
import type { AccountFailure } from '#shared/settings/account.ts';
import { ensureHostedAccess } from '../hosted/access/ensure-hosted-access.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { failureStatus } from './failure-status.ts';

const PLATFORM_NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'windows' };

/** How the account stands, and verifying its address. */
export function createAccountRoutes({
  hostedAccount,
  hostedServices,
  permissions,
  enrollmentDiagnostics,
  backgroundJobs,
  areas,
}: Pick<
  RuntimeServices,
  'hostedAccount' | 'hostedServices' | 'permissions' | 'enrollmentDiagnostics' | 'backgroundJobs' | 'areas'
>): RouteHandler {
  async function describeFailure(error: unknown): Promise<AccountFailure> {
    const current = await enrollmentDiagnostics.recordEnrollmentDebug(error, {
      stage: 'account_verification',
    });
    const first = enrollmentDiagnostics.firstEnrollmentDebug();
    const { code, message, secureStorageRecoveryAction } = failureFacts(error);
    return {
      error: message,
      ...(code && { code }),
      ...(current && { enrollmentDebug: { first: first ?? current, current } }),
      ...(secureStorageRecoveryAction && { secureStorageRecoveryAction }),
    };
  }

  return createRouteTable({
    async 'GET /api/account'(_request, reply) {
      // Access that is on its way would otherwise be shown as an account without an address.
      await hostedServices.currentAccess().catch(() => {});
      const account = await hostedAccount.brokerAccountStatus();
      sendJson(reply, 200, { ok: true, account });
      const { syncAccountLifecycle, analytics } = areas.usage;
      backgroundJobs.enqueue([() => syncAccountLifecycle(account), analytics.trackFirstLaunch]);
      areas.onboarding.deliverDiscoverySource();
    },

    async 'POST /api/account/request-email-verification'(request, reply) {
      try {
        const { email } = readJsonRequest(request, 1024);
        await ensureHostedAccess(hostedServices, { interactive: true });
        const { analyticsConsent } = await permissions.getPermissionSettings();
        const context = { analyticsConsent, platform: PLATFORM_NAMES[process.platform] };
        const result = await hostedAccount.requestBrokerEmailVerification(email, context);
        sendJson(reply, 200, { ok: true, result });
      } catch (error) {
        sendJson(reply, failureStatus(error, 400), { ok: false, ...(await describeFailure(error)) });
      }
    },
  });
}

/** The ways into the account's web pages, and the end of the account. */
export function createAccountSessionRoutes({
  hostedAccount,
  hostRequests,
}: Pick<RuntimeServices, 'hostedAccount' | 'hostRequests'>): RouteHandler {
  return createRouteTable({
    async 'POST /api/account/hosted-session'(request, reply) {
      try {
        const url = textOf(readJsonRequest(request, 2048).url);
        await hostRequests.setHostedAccountSession(url, await hostedAccount.requestBrokerWebSession());
        sendJson(reply, 200, { ok: true });
      } catch (error) {
        sendJson(reply, 400, failure(error));
      }
    },

    'POST /api/account/web-handoff': (_request, reply) =>
      hostedAccount.requestBrokerWebHandoff().then(
        (handoff) => sendJson(reply, 200, { ok: true, handoff }),
        (error) => sendJson(reply, 400, failure(error)),
      ),

    'DELETE /api/release/access': (_request, reply) =>
      hostedAccount.deleteBrokerAccount().then(
        (deletion) => sendJson(reply, 200, { ...deletion, ok: true }),
        (error) => sendJson(reply, 400, failure(error)),
      ),
  });
}

/** Routes to invite a friend, and to take up an invitation. */
export function createReferralRoutes({
  hostedAccount,
  hostedServices,
}: Pick<RuntimeServices, 'hostedAccount' | 'hostedServices'>): RouteHandler {
  return createRouteTable({
    'POST /api/referrals': (_request, reply) =>
      hostedAccount.createBrokerReferral().then(
        (referral) => sendJson(reply, 200, { ok: true, referral }),
        (error) => sendJson(reply, failureStatus(error, 503), failure(error)),
      ),

    async 'POST /api/referrals/redeem'(request, reply) {
      const { code } = readJsonRequest(request, 1024);
      // The welcome asks for the code before anything else has needed an account.
      await hostedServices.requestAccess().catch(() => {});
      await hostedAccount.redeemBrokerReferral(code).then(
        (referral) => sendJson(reply, 200, { ok: true, referral }),
        (error) => sendJson(reply, failureStatus(error, 503), failure(error)),
      );
    },
  });
}

function failure(error: unknown): ApiFailure {
  return { ok: false, error: errorMessage(error) };
}
