/*
 * Chooses and places the compact cards for a finished or waiting execution. The dock cards go
 * through showInDock, while voice mode patches its own surface directly.
 */
import type { ComponentChildren } from 'preact';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type {
  DocumentApproval,
  StructuredPreviewFeature,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { isRevenueAction } from '../../../../page/results/revenue-models.ts';
import { surfaceState } from '../../../core/surface-state.ts';
import { RevenueSummary } from '../revenue-summary.tsx';

/** Draws the small cards of a result into the dock's preview and the panel of voice mode. */
export const structuredPreview: StructuredPreviewFeature = {
  renderAssistantChartmogul: (model) => showInDock(<RevenueSummary model={model} />),
  renderAssistantApproval: (approval) => showInDock(<DocumentApprovalPreview {...approval} />),
  renderVoiceModeChartmogul: (model) =>
    surfaceState('voiceMode').patch('voice-mode-copy', { children: <RevenueSummary model={model} /> }),

  // The return value tells the caller whether a card was drawn. An approval comes first and ends
  // the method, so its card is not overwritten by revenue figures.
  renderAssistantResult({ execution }, { compactMetrics }) {
    const { edits, documentTitle, summary } = membersOf(execution?.approvalPreview);
    const editCount = listOf(edits).length;
    // Needs both the reason and at least one edit: three edits give a card with "3 proposed
    // edits", while none falls through to the revenue check.
    if (execution?.reason === 'permission_required' && editCount > 0) {
      structuredPreview.renderAssistantApproval({
        title: textOf(documentTitle) || 'Google Doc',
        summary: textOf(summary) || 'Document changes are ready for review.',
        editCount,
      });
      return true;
    }
    // compactMetrics runs only for revenue actions; for others model is false and the dock is left
    // as it was.
    const model = isRevenueAction(execution?.action) && compactMetrics(execution);
    if (model) structuredPreview.renderAssistantChartmogul(model);
    return Boolean(model);
  },
};

/**
 * Replaces the preview's children and then marks it as structured, so both dock cards get the same
 * class.
 */
function showInDock(children: ComponentChildren): void {
  const dock = surfaceState('assistantShell');
  dock.patch('assistant-preview-result', { children });
  dock.className('assistant-preview-result', 'is-structured', true);
}

function DocumentApprovalPreview({ title, summary, editCount }: DocumentApproval) {
  return (
    <div className="assistant-approval-preview">
      <strong>{title}</strong>
      <p>{summary}</p>
      <small>
        {editCount} proposed {editCount === 1 ? 'edit' : 'edits'} · The document is unchanged
      </small>
    </div>
  );
}
