import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import type { HostedReplyAt } from '#shared/contracts/hosted-replies.ts';
import { brokerReplyError } from '../broker-reply.ts';
import type { RequestAccount } from './account-requests.ts';

/** What the service answered, or that there is no access to ask it with. */
export type AccountAnswer<Path extends string = string> =
  | ({ readonly available: true } & HostedReplyAt<Path>)
  | { readonly available: false; readonly reason: 'not_connected' };

const NOT_CONNECTED = Object.freeze({ available: false, reason: 'not_connected' } as const);

/** Invitations, and what the account service is told of how the application is used. */
export function createUsageRequests(requestAccount: RequestAccount) {
  async function authenticatedBrokerRequest<Path extends `/${string}`>(
    path: Path,
    options: Parameters<RequestAccount>[1],
  ): Promise<AccountAnswer<Path>> {
    const reply = await requestAccount(path, options);
    if (!reply) return NOT_CONNECTED;
    if (!reply.ok) throw brokerReplyError(reply, `${BRAND_NAME} could not load usage credits.`);
    return { ...reply.body, available: true };
  }

  /** Makes what reports something to the service. Fields without a value stay out. */
  const reporter =
    <Fields extends object>(path: `/auth/v1/analytics/${string}`) =>
    (fields: Fields) =>
      authenticatedBrokerRequest(path, { method: 'POST', body: fields });

  const recordTaskCompletion = reporter('/auth/v1/analytics/task-completed');

  return {
    authenticatedBrokerRequest,

    createBrokerReferral: () =>
      authenticatedBrokerRequest('/usage/v1/referrals', { method: 'POST', body: {}, identify: true }),

    async redeemBrokerReferral(code: unknown) {
      const body = { code: textOf(code).trim() };
      const answer = await authenticatedBrokerRequest('/usage/v1/referrals/redeem', {
        method: 'POST',
        body,
        identify: true,
      });
      if (answer.available) return answer;
      throw new Error(`Connect your ${BRAND_NAME} account and try the invitation again.`);
    },

    recordBrokerTaskCompletion: ({ taskType, durationSeconds, ...fields }: TaskCompletion) =>
      recordTaskCompletion({
        ...fields,
        taskType: taskType || undefined,
        durationSeconds: Number.isFinite(durationSeconds) ? durationSeconds : undefined,
      }),

    updateBrokerAnalyticsConsent: reporter<{ analyticsConsent: unknown; platform?: string }>(
      '/auth/v1/analytics/consent',
    ),
    updateBrokerAnalyticsProfile: reporter<{
      firstName?: string;
      profileEmail?: string;
      analyticsConsent?: unknown;
    }>('/auth/v1/analytics/profile'),
    recordBrokerLifecycleEvent: reporter<{
      event: string;
      data?: unknown;
      occurredAt?: string;
      analyticsConsent?: unknown;
    }>('/auth/v1/analytics/lifecycle'),
    recordBrokerDiscoverySource: reporter<{ source: string; selectedAt: string }>(
      '/auth/v1/analytics/discovery-source',
    ),
    recordBrokerDesktopEvent: reporter<{
      event: string;
      insertId: string;
      occurredAt: string;
      properties?: unknown;
    }>('/auth/v1/analytics/desktop-event'),
  };
}

export interface TaskCompletion {
  readonly completedAt: string;
  readonly analyticsConsent?: unknown;
  readonly taskType?: string;
  readonly durationSeconds?: number;
}
