import { isRecord, type JsonRecord, membersOf } from '#shared/checks.ts';
import { browserActionTrace } from '#shared/tasks/browser-action-trace.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import {
  approvalPreviewUnavailable,
  UNAVAILABLE_PROPOSAL_NOTE,
} from '../../../../page/results/approval-preview.ts';
import { compactHistoryResult } from './compact-history-result.ts';
import { redactSensitiveWorkflowHistory } from './redact-workflow-history.ts';

/** Members that are never kept. Pictures take too much room, and codes of a sign-in belong to the moment. */
const NEVER_KEPT = ['dataUrl', 'userCode', 'deviceAuthorization'];

const LOST_PREVIEW = Object.freeze({ unavailable: true, summary: UNAVAILABLE_PROPOSAL_NOTE });
const LOST_RESULT: TaskResult = Object.freeze({
  ok: false,
  status: 'blocked',
  assistantMessage: 'This task result could not be restored.',
});

/** A copy of a result as it may be kept and shown in other windows. */
export function historySafeResult(result: TaskResult): TaskResult {
  try {
    const copy: unknown = JSON.parse(JSON.stringify(result, withoutUnkept));
    const { execution } = membersOf(copy);
    if (isRecord(execution) && execution.browserActionTrace) {
      execution.browserActionTrace = browserActionTrace(execution.browserActionTrace);
    }
    redactSensitiveWorkflowHistory(copy);
    return withWholePreview(result, membersOf(compactHistoryResult(copy)));
  } catch {
    return LOST_RESULT;
  }
}

function withoutUnkept(name: string, value: unknown): unknown {
  return NEVER_KEPT.includes(name) ? undefined : value;
}

/** A result whose proposal is whole, or marked as lost: nobody may approve one of which only a part is left. */
function withWholePreview({ execution }: TaskResult, kept: JsonRecord): TaskResult {
  const preview = execution?.approvalPreview;
  if (execution?.reason !== 'permission_required' || !preview) return kept;
  const keptExecution = membersOf(kept.execution);
  const isWhole = JSON.stringify(preview) === JSON.stringify(keptExecution.approvalPreview);
  if (isWhole && !approvalPreviewUnavailable(preview)) return kept;
  return { ...kept, execution: { ...keptExecution, approvalPreview: LOST_PREVIEW } };
}
