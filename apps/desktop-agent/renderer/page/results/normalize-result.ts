import { membersOf, textOf } from '#shared/checks.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { authenticationDiagnosticService, type SignInService, signInRequest } from './sign-in-diagnostic.ts';

const CALENDAR_LOGIN = 'google_calendar_login_required';

/** A result as the user is told it. One that only looks finished, but in truth waits for a sign-in, asks for that. */
export function normalizeUserFacingResult(result: TaskResult): TaskResult {
  const { execution } = result;
  // What it has of a sign-in is the answer's before it.
  if (result.status === 'working' || execution?.state === 'interrupted') return result;
  if (execution?.reason === 'browser_login_required' && execution.needsLogin) return result;

  const pendingStep = membersOf(membersOf(execution?.run).pending).type;
  if ([execution?.reason, pendingStep].includes(CALENDAR_LOGIN)) {
    const message =
      result.assistantMessage ||
      execution?.message ||
      'Connect Google Calendar using the button below, then retry the invitation.';
    return asSignInRequest(result, 'Google Calendar', CALENDAR_LOGIN, message);
  }
  const service = resultAuthenticationService(result);
  return service
    ? asSignInRequest(result, service, 'browser_login_required', signInRequest(service))
    : result;
}

export function resultAuthenticationService(result: TaskResult): SignInService {
  const { assistantMessage, message, execution, preview } = result as TaskResult & { preview?: unknown };
  const texts = [assistantMessage, message, execution?.message, preview].map(textOf);
  return authenticationDiagnosticService(texts.filter(Boolean).join('\n'));
}

function asSignInRequest(
  result: TaskResult,
  loginService: string,
  reason: Reason,
  message: string,
): TaskResult {
  return {
    ...result,
    ok: false,
    status: 'needs_input',
    assistantMessage: message,
    execution: {
      ...result.execution,
      ok: false,
      needsLogin: true,
      needsUserInput: true,
      reason,
      loginService,
      message,
    },
  };
}
