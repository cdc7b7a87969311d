import type { BrowserStepStatus } from '#shared/tasks/browser-action-trace.ts';
import {
  type BrowserStage,
  browserStageLabels,
  browserTaskProgress,
} from '#shared/tasks/browser-progress.ts';

export const PAGE_PROGRESS_STAGES = browserStageLabels;
export const normalizePageProgress = browserTaskProgress;

/** The stages at which the clock stops. */
export const TERMINAL_PAGE_PROGRESS_STAGES: ReadonlySet<BrowserStage> = Object.freeze(
  new Set<BrowserStage>(['completed', 'stopped', 'approval']),
);

const STEP_STATUS_LABELS: Readonly<Record<string, string>> = Object.freeze({
  planned: 'Planned',
  executing: 'Executing',
  executed: 'Executed',
  verified: 'Verified',
  unverified: 'Not verified',
  failed: 'Failed',
  blocked: 'Blocked',
  rejected: 'Rejected',
  replanned: 'Page changed · replanned',
  awaiting_approval: 'Awaiting approval',
} satisfies Record<BrowserStepStatus, string>);

export function stepStatusLabel(status: string | undefined): string {
  return (status && Object.hasOwn(STEP_STATUS_LABELS, status) && STEP_STATUS_LABELS[status]) || 'Planned';
}

/** A time in words: "59s", "1m 0s", "75m 12s". */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}
