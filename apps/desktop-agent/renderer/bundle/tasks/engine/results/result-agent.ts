/*
 * Reads from a result who is speaking, whether that agent waits for an answer, and whether the
 * turn counts as a success, without changing anything.
 */
import { membersOf, textOf } from '#shared/checks.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { brandText } from '../../../core/brand-text.ts';

export interface ResultAgent {
  /** Whether an agent of its own leads the conversation. */
  readonly isLeading: boolean;
  readonly name: string;
  readonly isWaiting: boolean;
}

export function resultAgent({ execution, status }: TaskResult): ResultAgent {
  const name = textOf(execution?.agentName).trim();
  // An agent id without a name still leads, but then speaks under the brand name.
  const isLeading = name !== '' || execution?.presentation === 'conversation' || Boolean(execution?.agentId);
  return {
    isLeading,
    name: name || brandText('{{BRAND_NAME}}'),
    isWaiting: isLeading && [status, membersOf(execution?.run).status].includes('needs_input'),
  };
}

export function isCompletedSuccess({ status, ok, execution }: TaskResult): boolean {
  // A missing ok does not count against success; only an explicit false does.
  return status === 'completed' && ok !== false && execution?.ok !== false;
}
