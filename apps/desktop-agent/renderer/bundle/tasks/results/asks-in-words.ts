import { isOneOf } from '#shared/checks.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';

const QUESTIONS = [
  'clarification_required',
  'missing_input',
  'browser_input_required',
  'provider_input_required',
  'workflow_input_required',
  'workspace_input_required',
] as const;

/**
 * Whether the task ended with a question whose answer is typed: the next message is taken for it. One that was written
 * before the question was there is no answer.
 */
export function asksInWords(result: TaskResult | null | undefined): boolean {
  const { status, execution } = result ?? {};
  // A personal agent that greets takes whatever was said to it, also before. So does a new chat about a website.
  if (execution?.action === 'personal_agent') return false;
  if (execution?.action === 'sandboxed_browser_steps' && execution.initialMessageRole) return false;
  const isQuestion = !execution?.reason || isOneOf(execution.reason, QUESTIONS);
  return status === 'needs_input' && isQuestion && !execution?.needsLogin;
}
