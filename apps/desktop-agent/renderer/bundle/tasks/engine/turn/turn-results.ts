import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { brandText } from '../../../core/brand-text.ts';
import { PAGE_CHANGED } from '../agent-turn-request.ts';

const NO_EXPORT = 'There isn’t a completed response to export yet.';

/** The result of a turn whose request or executor failed. */
export function failedTurnResult(failure: unknown): TaskResult {
  // The user can mend this one, so it speaks for itself.
  if (errorCode(failure) === PAGE_CHANGED) return blocked('Page unavailable', errorMessage(failure));
  return blocked(
    'Task interrupted',
    '{{BRAND_NAME}} restarted before this task finished. Please try again.',
    '{{BRAND_NAME}} stopped responding before the task finished.',
  );
}

/** The result of a turn that was answered but could not be shown. */
export function unpresentedResult(failure: unknown, presentation: unknown): TaskResult {
  return {
    ...blocked(
      'Response presentation interrupted',
      'The response arrived, but {{BRAND_NAME}} could not finish presenting it. Please retry.',
      errorMessage(failure) || 'The task result could not be presented.',
    ),
    execution: {
      ok: false,
      action: 'present_agent_result',
      reason: 'result_presentation_failed',
      presentation: typeof presentation === 'string' && presentation ? presentation : 'conversation',
    },
  };
}

/** The result, or a failure for an export without an answer to export. */
export function checkedExport(result: TaskResult, messages: readonly SavedMessage[]): TaskResult {
  const isExport = result.execution?.action === 'export_conversation_pdf';
  const hasAnswer = messages.some(({ role, pdfExportable }) => role === 'assistant' && pdfExportable);
  if (!isExport || hasAnswer) return result;
  return {
    ok: false,
    status: 'blocked',
    assistantMessage: NO_EXPORT,
    execution: {
      ok: false,
      action: 'export_conversation_pdf',
      presentation: 'conversation',
      reason: 'no_response',
    },
  };
}

function blocked(title: string, message: string, detail = message): TaskResult {
  return {
    ok: false,
    status: 'blocked',
    assistantMessage: brandText(message),
    planSteps: [{ title, detail: brandText(detail), status: 'blocked' }],
  };
}
