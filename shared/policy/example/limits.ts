// A policy that allows all that this build can handle.
import { JOB_SEARCH_CEILINGS } from '../../jobs/job-search-context.ts';
import { LONGEST_TRANSCRIPT, PLANNER_CEILINGS } from '../context/ai-context-policy.ts';
import { CONTEXT_CEILINGS } from '../context/feature-context.ts';
import { EVIDENCE_CEILINGS } from '../evidence/provider-evidence-policy.ts';
import { FEATURE_CEILINGS, FEEDBACK_CONTENT_TYPES } from '../feature-product-policy.ts';

export const featureLimits = {
  calendarSelection: { promotionWindowMinutes: 10 },
  todoGroundwork: { researchRequired: true },
  ...FEATURE_CEILINGS,
  executionBudgets: {
    ...FEATURE_CEILINGS.executionBudgets,
    providerToolCallsExtended: 24,
    providerPlannerAttemptsExtended: 48,
    providerReadBatchToolCalls: 8,
    providerReadBatchEvidenceCalls: 4,
  },
  taskFeedback: { ...FEATURE_CEILINGS.taskFeedback, contentTypes: FEEDBACK_CONTENT_TYPES },
};

export const aiContext = {
  ...CONTEXT_CEILINGS,
  planner: PLANNER_CEILINGS,
  meetingTranscriptChars: LONGEST_TRANSCRIPT,
  jobSearch: JOB_SEARCH_CEILINGS,
};

export const providerEvidence = {
  ...EVIDENCE_CEILINGS,
  priority: ['result', 'prerequisite'],
  recency: 'newest_first',
};
