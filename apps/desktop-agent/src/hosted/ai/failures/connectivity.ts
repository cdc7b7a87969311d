import { isIntegerWithin, membersOf } from '#shared/checks.ts';
import { codedError, errorCode, failureFacts } from '#shared/coded-error.ts';

type ConnectivityCode = 'AI_NETWORK_OFFLINE' | 'AI_CONNECTION_FAILED';

/** What the user reads when the AI is out of reach. */
export interface AIConnectivityFailure {
  readonly code: 'ASK-OFFLINE' | 'ASK-CONNECTION-FAILED';
  readonly message: string;
}

const CONNECTION_CODES = new Set([
  'ENETUNREACH',
  'ENETDOWN',
  'EHOSTUNREACH',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ECONNRESET',
  'EPIPE',
  'UND_ERR_SOCKET',
  'UND_ERR_CONNECT_TIMEOUT',
]);

const FAILURES: Readonly<Record<ConnectivityCode, AIConnectivityFailure>> = Object.freeze({
  AI_NETWORK_OFFLINE: {
    code: 'ASK-OFFLINE',
    message: 'You’re offline. Reconnect to the internet, then try again.\n\nReference code: ASK-OFFLINE',
  },
  AI_CONNECTION_FAILED: {
    code: 'ASK-CONNECTION-FAILED',
    message:
      'Couldn’t connect to the AI service. Check your internet connection, then try again.' +
      '\n\nReference code: ASK-CONNECTION-FAILED',
  },
});

/**
 * Tells a device that is offline and a service out of reach from everything else that goes wrong, which keeps its
 * own diagnosis. `isOnline` answers null when it doesn't know.
 */
export async function classifyAIConnectivityError(
  error: unknown,
  isOnline: () => Promise<boolean | null>,
): Promise<unknown> {
  if (hasOwnDiagnosis(error)) return error;
  const online = await isOnline().catch(() => null);
  if (online === false) return unreachable('AI_NETWORK_OFFLINE', 'The device is offline.', error);
  if (!causesOf(error).some(isConnectionFailure)) return error;
  return unreachable('AI_CONNECTION_FAILED', 'The AI connection failed.', error);
}

export function aiConnectivityFailure(error: unknown): AIConnectivityFailure | null {
  const code = errorCode(error);
  return Object.hasOwn(FAILURES, code) ? FAILURES[code as ConnectivityCode] : null;
}

function hasOwnDiagnosis(error: unknown): boolean {
  const { name, status, code } = failureFacts(error);
  if (name === 'AbortError' || name === 'TimeoutError' || isIntegerWithin(status, 1, 499)) return true;
  return Boolean(code) && code !== 'AI_SERVICE_UNAVAILABLE' && !isConnectionFailure(error);
}

function isConnectionFailure(error: unknown): boolean {
  return CONNECTION_CODES.has(errorCode(error));
}

/** The failure and what caused it, each once. */
function causesOf(error: unknown): unknown[] {
  const causes = new Set<unknown>();
  for (let next = error; next && !causes.has(next); next = membersOf(next).cause) causes.add(next);
  return [...causes];
}

function unreachable(code: ConnectivityCode, message: string, cause: unknown): Error {
  const { aiCost } = membersOf(cause);
  return codedError(code, message, { cause, retryable: true, ...(aiCost !== undefined && { aiCost }) });
}
