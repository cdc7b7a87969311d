import { membersOf } from '../checks.ts';

/** The executor's own words for a finished task, or the empty text unless the outcome was verified. */
export function completedExecutionMessage(execution: unknown): string {
  const { ok, message, verified, verification, evidence, ...state } = membersOf(execution);
  const waits = state.needsUserInput || state.needsBrowser || state.needsLogin || state.requiresApproval;
  if (ok !== true || waits || typeof message !== 'string') return '';
  const verdicts = [verified, membersOf(verification).verified, membersOf(evidence).verified];
  return verdicts.includes(true) && !verdicts.includes(false) ? message.trim() : '';
}
