import { logFailure, storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { ApiFailure } from '#shared/contracts/routes.ts';
import { requestCancelledError } from '../execution/request-cancellation.ts';
import { NO_CREDITS } from '../hosted/credits/no-credits.ts';
import { requestTooLargeError } from './request-errors.ts';
import type { RouteReply } from './route.ts';
import { sendJson } from './send-json.ts';

interface Failure extends Error {
  code?: unknown;
  status?: unknown;
  retryable?: unknown;
  authRequired?: unknown;
}

type Answer = [status: number, body: ApiFailure & Record<string, unknown>];

/** Errors whose message or meaning the caller may learn, by their code. */
const ANSWERS = new Map<unknown, (error: Failure) => Answer>([
  ['REQUEST_TOO_LARGE', () => [413, { ok: false, error: requestTooLargeError().message }]],
  ['INVALID_JSON', ({ message }) => [400, { ok: false, error: message }]],
  ['INVALID_MULTIPART', ({ message }) => [400, { ok: false, error: message }]],
  ['INVALID_REQUEST', ({ message, status }) => [Number(status), { ok: false, error: message }]],
  ['SECURE_STORAGE_SETUP_REQUIRED', declined],
  ['SECURE_STORAGE_DENIED', declined],
  ['REQUEST_CANCELLED', cancelled],
  [
    'EMAIL_VERIFICATION_REQUIRED',
    ({ message }) => [
      402,
      {
        ok: false,
        error: message,
        status: 402,
        errorCode: 'EMAIL_VERIFICATION_REQUIRED',
        assistantMessage: message,
        creditAccountVerified: false,
      },
    ],
  ],
]);

/** Answers a call that failed. Whatever is not known to be fit to show stays in the console. */
export function sendFailure(reply: RouteReply, thrown: unknown): void {
  const error: Failure = thrown instanceof Error ? thrown : new Error(String(thrown));
  if (error.code === 'PRODUCT_POLICY_UNAVAILABLE') {
    sendJson(reply, 503, {
      ok: false,
      code: error.code,
      retryable: error.retryable !== false,
      authRequired: error.authRequired === true,
      error: error.message,
    });
    return;
  }
  const known = ANSWERS.get(error.code) ?? (error.name === 'AbortError' ? cancelled : unexpected);
  // Nothing broke when the user stopped it.
  if (known !== cancelled) logFailure(error);
  const [status, body] = known(error);
  sendJson(reply, status, body);
}

/** The answer when the user was asked for access to the protected storage and said no: nothing broke. */
function declined({ code, message }: Failure): Answer {
  return [409, { ok: false, code: String(code), error: message }];
}

function cancelled(): Answer {
  const error = requestCancelledError().message;
  return [499, { ok: false, status: 'blocked', reason: 'request_cancelled', error }];
}

function unexpected(error: Failure): Answer {
  const { status, message } = error;
  const trouble = storageTrouble(error);
  if (trouble) return [500, { ok: false, error: trouble }];
  if (status === 402) return [500, { ok: false, error: NO_CREDITS }];
  if (/profile is already in use|opening in existing browser session/i.test(message)) {
    const error = `${BRAND_NAME} could not open its browser session because another ${BRAND_NAME} browser window is still running. Close that window and try again.`;
    return [500, { ok: false, error }];
  }
  return [500, { ok: false, error: `${BRAND_NAME} could not complete that request. Please try again.` }];
}
