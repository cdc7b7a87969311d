import type { FeedbackReceipt } from '#shared/app/contract.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import { codedError, failureFacts } from '#shared/coded-error.ts';
import type { HostedReplyAt } from '#shared/contracts/hosted-replies.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { hostedAccessFailure } from './access/hosted-access-failure.ts';
import { type Broker, getAIBrokerConfig, serviceAddress } from './broker-config.ts';
import { type BrokerReply, brokerErrorMessage, readBrokerReply } from './broker-reply.ts';
import type { HostedSession } from './session/hosted-session.ts';

/** What a failed submission carries, so that the dialog can keep the message and say how to go on. */
export interface SupportFeedbackFailure {
  readonly code: string;
  readonly status: number;
  readonly retryable: boolean;
  readonly authRequired: boolean;
}

/** Hands what the user wrote to support, unchanged. Every failure is a `SupportFeedbackError`. */
export type SubmitSupportFeedback = (payload: unknown) => Promise<FeedbackReceipt>;

export type SupportFeedbackError = Error & SupportFeedbackFailure;

export const SUPPORT_FEEDBACK_TIMEOUT_MS = 35_000;

export function createSupportFeedback(
  env: EnvironmentVariables,
  { fetchBrokerRequest }: Pick<HostedSession, 'fetchBrokerRequest'>,
): SubmitSupportFeedback {
  return async (payload) => {
    const broker = getAIBrokerConfig(env);
    if (!serviceAddress(broker.baseURL) || !broker.token) {
      throw accessRequired(
        `${BRAND_NAME} feedback delivery is not connected. Your message is still here. Restore your account connection and try again.`,
      );
    }
    const reply = await send(broker, payload).catch((error) => {
      throw deliveryError(error);
    });
    if (!reply.ok) throw refusalError(reply);
    const { id, submissionId, reachesSupport }: HostedReplyAt<'/support/v1/feedback'> = reply.body;
    return Object.freeze({
      ok: true,
      id: textOf(id).slice(0, 160),
      submissionId: textOf(submissionId).slice(0, 80),
      reachesSupport: reachesSupport !== false,
    });
  };

  async function send(broker: Broker, payload: unknown): Promise<BrokerReply> {
    const response = await fetchBrokerRequest(
      broker,
      `${serviceAddress(broker.baseURL)}/support/v1/feedback`,
      {
        method: 'POST',
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(payload),
        signal: AbortSignal.timeout(SUPPORT_FEEDBACK_TIMEOUT_MS),
      },
    );
    return readBrokerReply(response);
  }
}

/** The error when nothing came back that tells whether the message arrived. */
function deliveryError(error: unknown): SupportFeedbackError {
  if (['TimeoutError', 'AbortError'].includes(failureFacts(error).name)) {
    return feedbackError(
      'Support delivery took too long to confirm. Your message is still here; retrying uses the same submission reference.',
      { code: 'FEEDBACK_DELIVERY_UNCONFIRMED' },
    );
  }
  if (error instanceof TypeError) {
    return feedbackError(
      'Your feedback could not reach support. Check your connection and try again. Your message is still here.',
      { code: 'FEEDBACK_NETWORK_UNAVAILABLE' },
    );
  }
  const { message, code, retryable, authRequired } = hostedAccessFailure(error);
  return feedbackError(message, { code, retryable, authRequired, status: authRequired ? 401 : 503 });
}

function refusalError({ status: replied, body }: BrokerReply): SupportFeedbackError {
  if (replied === 401) {
    return accessRequired(
      'Your account connection needs to be restored before feedback can be sent. Your message is still here. Restore account access, then try again.',
    );
  }
  const status = replied >= 400 ? replied : 502;
  return feedbackError(
    brokerErrorMessage(
      body.error,
      `${BRAND_NAME} could not send this feedback right now. Your message is still here.`,
    ),
    { status, retryable: status === 429 || status >= 500 },
  );
}

function accessRequired(message: string): SupportFeedbackError {
  return feedbackError(message, { code: 'FEEDBACK_AUTH_REQUIRED', status: 401, authRequired: true });
}

function feedbackError(message: string, failure: Partial<SupportFeedbackFailure>): SupportFeedbackError {
  const { code = 'FEEDBACK_UNAVAILABLE', ...others } = failure;
  const fields = { status: 503, retryable: true, authRequired: false, ...others };
  return Object.assign(codedError(code, message, fields), { name: 'SupportFeedbackError' });
}
