import { pause } from '#common/schedule.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import type {
  CredentialFailure,
  CredentialOperation,
  CredentialService,
  CredentialSuccess,
} from '#shared/processes/credentials.ts';
import type { HostLink } from '../../runtime/host-link.ts';

export type RequestCredential = (
  operation: CredentialOperation,
  service: CredentialService,
  value?: unknown,
) => Promise<CredentialSuccess>;

/** Waits before asking again a host that is still starting. */
const STARTING_PAUSES_MS = [500, 1500, 3000];
const ANSWER_TIMEOUT_MS = 30_000;
/** Operations that may take any time. The system may ask the user first, who takes whatever time it takes. */
const INTERACTIVE: ReadonlySet<CredentialOperation> = new Set(['get', 'set', 'setup-verify']);

/** Asks the host, which alone can reach the system's protected storage, and fails as the host says. */
export function createCredentialRequests(
  host: HostLink,
  currentProfileId: () => string | null,
): RequestCredential {
  return async (operation, service, value = null) => {
    for (const ms of STARTING_PAUSES_MS) {
      try {
        return await ask(operation, service, value);
      } catch (error) {
        if (errorCode(error) !== 'SECURE_STORAGE_STARTING') throw error;
        await pause(ms);
      }
    }
    return ask(operation, service, value);
  };

  async function ask(operation: CredentialOperation, service: CredentialService, value: unknown) {
    const fields = { operation, service, value, profileId: currentProfileId() };
    const timeoutMs = INTERACTIVE.has(operation) ? undefined : ANSWER_TIMEOUT_MS;
    const answer = await host.request('orvan-credentials:request', fields, timeoutMs).catch((error) => {
      throw new Error(`Secure credential storage request could not be sent: ${errorMessage(error)}`);
    });
    if (!answer) throw host.connected ? timedOut() : closed();
    if (answer.ok) return answer;
    throw refused(answer);
  }
}

function timedOut() {
  return codedError('SECURE_STORAGE_TIMEOUT', 'Secure credential storage did not respond.', {
    retryable: true,
  });
}

function closed() {
  return codedError('SECURE_STORAGE_UNAVAILABLE', 'Secure credential storage connection closed.', {
    retryable: true,
  });
}

function refused({ code, error, retryable, ...details }: CredentialFailure) {
  const { secureStorageRecoveryAction, nativeDiagnostic } = details;
  return codedError(code || 'SECURE_STORAGE_FAILED', error || 'Secure credential storage failed.', {
    retryable: retryable === true,
    // The system's prompt has just failed or been refused. Only the user brings it back.
    ...(secureStorageRecoveryAction && { secureStorageRecoveryAction, automaticRetryAllowed: false }),
    ...(nativeDiagnostic !== undefined && { nativeDiagnostic }),
  });
}
