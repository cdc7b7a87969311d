/*
 * Picks the view for a structured answer by its kind and passes on what that view needs. The kind
 * also narrows the type of content, so each case can read its own members without a cast.
 */
import type {
  AnswerContentHandlers,
  StructuredResult,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { CalendarMeetingsList } from './calendar-meetings-list.tsx';
import { MetricGrid } from './metric-grid.tsx';
import { RevenueMetricsSummary } from './revenue-metrics-summary.tsx';
import { SocialDraftsResult } from './social-drafts-result.tsx';
import { SprintStatusReport } from './sprint-status-report.tsx';
import { WorkflowTeachingGuide } from './workflow-teaching-guide.tsx';
import './structured-result.css';

export interface StructuredResultContentProps {
  readonly content: StructuredResult | null | undefined;
  readonly handlers: AnswerContentHandlers;
}

/** A view of its own for answers that text tells badly; nothing for a kind it doesn't know. */
export function StructuredResultContent({ content, handlers }: StructuredResultContentProps) {
  // Null or undefined content gives an undefined kind and lands in the default, so callers need no
  // check of their own.
  switch (content?.kind) {
    case 'social':
      return <SocialDraftsResult result={content} handlers={handlers} />;
    case 'sprint':
      return <SprintStatusReport report={content} handlers={handlers} />;
    // Revenue, like the balance metrics below, takes no handlers, because its view has no links or
    // buttons.
    case 'chartmogul':
      return <RevenueMetricsSummary revenue={content} />;
    case 'calendar':
      return <CalendarMeetingsList meetings={content.meetings} handlers={handlers} />;
    case 'stripe':
      return <MetricGrid className="result-metrics" label="Balance summary" metrics={content.metrics} />;
    case 'teaching-guide':
      return <WorkflowTeachingGuide preserveCurrentPage={content.preserveCurrentPage} />;
    default:
      return null;
  }
}
