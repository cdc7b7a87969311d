import { appendDiagnosticEvent } from '#common/logs/profile-logs.ts';
import { isOneOf, membersOf } from '#shared/checks.ts';
import { ENROLLMENT_STAGES } from '../session/enrollment-failure.ts';
import type { EnrollmentDiagnostics } from './enrollment-diagnostics.ts';
import { type HostedAccessFailure, hostedAccessFailure } from './hosted-access-failure.ts';

/** Leaves a line in the diagnostics of the folder and returns what to tell the user. Never fails. */
export type RecordHostedAccessFailure = (
  dataFolder: string,
  error: unknown,
  context?: { readonly stage?: string; readonly attempt?: number },
) => Promise<HostedAccessFailure>;

export function createAccessFailureRecorder({
  recordEnrollmentDebug,
}: EnrollmentDiagnostics): RecordHostedAccessFailure {
  return async (dataFolder, error, { stage, attempt = 1 } = {}) => {
    const failure = hostedAccessFailure(error);
    const { code, status, retryable, reference } = failure;
    const thrown = membersOf(error);
    // Whoever tells of this failure later gives the same reference.
    Reflect.set(thrown, 'diagnosticId', reference);
    await recordEnrollmentDebug(error, { stage });
    await appendDiagnosticEvent(dataFolder, {
      event: 'hosted_access_failed',
      code,
      status,
      retryable,
      reference,
      stage: isOneOf(thrown.hostedAccessStage, ENROLLMENT_STAGES)
        ? thrown.hostedAccessStage
        : (stage ?? 'hosted_access'),
      attempt,
    }).catch(() => {});
    return failure;
  };
}
