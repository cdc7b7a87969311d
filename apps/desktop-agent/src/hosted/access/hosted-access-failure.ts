import { randomUUID } from 'node:crypto';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { matches, membersOf } from '#shared/checks.ts';
import { codedError, errorCode, errorMessage, failureFacts } from '#shared/coded-error.ts';
import type { SecureStorageRecoveryAction } from '#shared/processes/credentials.ts';

/** Why the hosted service cannot be used, in words for the user. */
export interface HostedAccessFailure {
  readonly code: HostedAccessCode;
  /** The HTTP status, 0 when there is none. */
  readonly status: number;
  readonly retryable: boolean;
  /** Only the user can bring the access back. */
  readonly authRequired: boolean;
  /** By which support finds the failure. */
  readonly reference: string;
  readonly message: string;
  readonly secureStorageRecoveryAction?: SecureStorageRecoveryAction;
}

export type HostedAccessCode = keyof typeof POLICIES;

const POLICIES = Object.freeze({
  PRODUCT_POLICY_UNAVAILABLE: {
    retryable: true,
    message: `${BRAND_NAME} could not load verified service configuration. Check your connection and try again. Your request has not started.`,
  },
  SECURE_STORAGE_SETUP_REQUIRED: {
    retryable: false,
    message: 'Secure storage access is needed for this action. You can keep browsing and try again later.',
  },
  AUTH_RECOVERY_INVALID: {
    retryable: false,
    message: 'This recovery code is invalid or expired. Request a new code and try again.',
  },
  AUTH_REQUEST_INVALID: {
    retryable: false,
    message: `${BRAND_NAME} could not register this device. Export diagnostics and contact support.`,
  },
  AUTH_SESSION_REVOKED: {
    retryable: false,
    message:
      'This device’s account session could not be restored. Choose Restore account access, enter your verified account email, then enter the recovery code from your inbox. Your account and saved work will be kept.',
  },
  AUTH_SESSION_CHANGED: {
    retryable: true,
    message: `Your ${BRAND_NAME} session changed. Try your request again.`,
  },
  AUTH_ACCESS_DENIED: {
    retryable: false,
    message: `${BRAND_NAME} account access was denied. Check your account permissions.`,
  },
  AUTH_RATE_LIMITED: {
    retryable: true,
    message: 'Too many connection attempts. Wait a moment, then try again.',
  },
  AUTH_SERVICE_UNAVAILABLE: {
    retryable: true,
    message: `${BRAND_NAME} account access is temporarily unavailable. Try again shortly.`,
  },
  AUTH_NETWORK_UNAVAILABLE: {
    retryable: true,
    message: `${BRAND_NAME} could not reach the account service. Check your connection, then try again.`,
  },
  AUTH_TIMEOUT: {
    retryable: true,
    message: `The ${BRAND_NAME} account service took too long to respond. Try again shortly.`,
  },
  AUTH_RESPONSE_INVALID: {
    retryable: true,
    message: `${BRAND_NAME} received an incomplete account response. Try again shortly.`,
  },
  SECURE_STORAGE_DENIED: {
    retryable: false,
    message: `Allow ${BRAND_NAME} access to secure storage, then try again.`,
  },
  SECURE_STORAGE_UNAVAILABLE: {
    retryable: false,
    message: `${BRAND_NAME} cannot access secure storage. Restore access, then try again.`,
  },
  SECURE_STORAGE_FAILED: {
    retryable: false,
    message: `${BRAND_NAME} could not save account access securely. Check secure storage, then try again.`,
  },
  SECURE_STORAGE_DISK: {
    retryable: true,
    message: `${BRAND_NAME} could not save account access. Check your disk, then try again.`,
  },
});

const CODES = Object.keys(POLICIES) as HostedAccessCode[];

/** Failures that are one of the above under another name. */
const SAME_AS = new Map<string, HostedAccessCode>([
  ['SECURE_STORAGE_STARTING', 'SECURE_STORAGE_UNAVAILABLE'],
  ['SECURE_STORAGE_TIMEOUT', 'SECURE_STORAGE_UNAVAILABLE'],
]);

const CODE_BY_STATUS = new Map<number, HostedAccessCode>([
  [400, 'AUTH_REQUEST_INVALID'],
  [401, 'AUTH_SESSION_REVOKED'],
  [403, 'AUTH_ACCESS_DENIED'],
  [429, 'AUTH_RATE_LIMITED'],
]);

const REFERENCE = /^[\w-]{1,100}$/;

export function hostedAccessFailure(error: unknown): HostedAccessFailure {
  const { status = 0, automaticRetryAllowed, secureStorageRecoveryAction } = failureFacts(error);
  const code = codeOf(error, status);
  const reference = referenceOf(error);
  const { retryable, message } = POLICIES[code];
  // The host has found words for what the person can do.
  const told = code === 'SECURE_STORAGE_DISK' ? errorMessage(error) : message;
  return {
    code,
    status,
    retryable: retryable && automaticRetryAllowed !== false,
    authRequired: code === 'AUTH_SESSION_REVOKED',
    reference,
    message: `${told} Support reference: ${reference}`,
    ...(secureStorageRecoveryAction && { secureStorageRecoveryAction }),
  };
}

/** The error for access that is found missing here. */
export function hostedAccessError(code: HostedAccessCode) {
  return codedError(code, POLICIES[code].message);
}

function codeOf(error: unknown, status: number): HostedAccessCode {
  const own = errorCode(error);
  const known = CODES.find((code) => code === own) ?? SAME_AS.get(own) ?? CODE_BY_STATUS.get(status);
  if (known) return known;
  if (status >= 500) return 'AUTH_SERVICE_UNAVAILABLE';
  return isTimeout(error) ? 'AUTH_TIMEOUT' : 'AUTH_NETWORK_UNAVAILABLE';
}

/** Whether an error is a time limit of ours, the network library's or the system's. */
function isTimeout(error: unknown): boolean {
  const { name, code } = failureFacts(error);
  return name === 'TimeoutError' || /TIMEOUT|TIMEDOUT/.test(`${code} ${errorCode(membersOf(error).cause)}`);
}

function referenceOf(error: unknown): string {
  const { requestId, diagnosticId } = membersOf(error);
  const given = [requestId, diagnosticId].find((id) => matches(id, REFERENCE));
  return given ?? randomUUID();
}
