import { withoutAbsent } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import { executionProgress } from '../../execution/scope.ts';
import { ensureHostedAccess } from '../../hosted/access/ensure-hosted-access.ts';
import type { HostedAccessFailure } from '../../hosted/access/hosted-access-failure.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { Turn } from './turn.ts';

/** What the core reads to say why the hosted service is of no help. */
const ACCESS_ERROR_VARIABLE = 'ORVAN_HOSTED_ACCESS_ERROR' satisfies keyof EnvironmentVariables;

type GateServices = Pick<RuntimeServices, 'hostedServices' | 'recordHostedAccessFailure' | 'rootDir'>;

/** Sees to it that the turn can use the hosted service, or answers the turn. */
export async function passHostedAccessGate(
  turn: Turn,
  { hostedServices, recordHostedAccessFailure, rootDir }: GateServices,
): Promise<AgentTurnResult | null> {
  const { signal, clock, request } = turn;
  try {
    await clock.time('Authorization', () =>
      raceRequestCancellation(signal, () =>
        patiently(() =>
          ensureHostedAccess(hostedServices, { interactive: true, timings: clock.authorization }),
        ),
      ),
    );
  } catch (error) {
    if (signal.aborted) throw error;
    const failure = await recordHostedAccessFailure(rootDir, error, { stage: 'task_access' });
    process.env[ACCESS_ERROR_VARIABLE] = failure.message;
    return withoutHostedAccess(request, failure);
  }
  const remaining = errorMessage(hostedServices.accessError());
  if (remaining) process.env[ACCESS_ERROR_VARIABLE] = remaining;
  else delete process.env[ACCESS_ERROR_VARIABLE];
  return null;
}

/**
 * Waits for access without counting as stalled: it may take the user's consent or the network, each with a limit of its
 * own.
 */
export async function patiently<Result>(wait: () => Promise<Result>): Promise<Result> {
  executionProgress('waiting');
  try {
    return await wait();
  } finally {
    executionProgress('hosted_access');
  }
}

function withoutHostedAccess(request: Turn['request'], failure: HostedAccessFailure): AgentTurnResult {
  const { attachments, retryRequest, message: executableCommand } = request;
  const attachmentsRequired = Array.isArray(attachments) && attachments.length > 0;
  const { retryable, authRequired, code, reference, secureStorageRecoveryAction, message } = failure;
  const reason = 'hosted_access_unavailable';
  return {
    ok: false,
    mode: 'agent_turn',
    status: 'needs_input',
    retryable,
    reason,
    assistantMessage:
      attachmentsRequired && retryable ? `${message} Attach your files again before retrying.` : message,
    executableCommand,
    execution: withoutAbsent({
      ok: false,
      action: 'hosted_access',
      reason,
      presentation: 'conversation',
      retryable,
      authRequired,
      code,
      reference,
      secureStorageRecoveryAction,
      attachmentsRequired,
      executableCommand,
    }),
    details: { source: 'hosted_access', retryRequest },
  };
}
