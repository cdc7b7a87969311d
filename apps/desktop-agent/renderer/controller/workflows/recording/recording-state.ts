// How teaching stands in this window, and what its card then says.
import type { WorkflowRecording } from '#shared/workflows/recording.ts';
import type { RecordingCard } from '../../../contracts/workflows/recording-card.ts';

export type RecordingPhase =
  | { readonly name: 'idle' }
  /** Waits for the user to start. `wasEmpty`: the last try captured nothing. */
  | { readonly name: 'teaching'; readonly wasEmpty?: boolean }
  /** With the page in which it began, and whether anything was filled in there already. */
  | {
      readonly name: 'recording';
      readonly pageId: string;
      readonly startUrl: string;
      readonly isFilledIn: boolean;
    }
  | PendingRecording;

/** A recording that waits for its verified save. A retry goes on with what it already has. */
export interface PendingRecording {
  readonly name: 'pending';
  readonly recording: WorkflowRecording;
  readonly actionCount: number;
  /** The task beside whose page it was stopped, else that page. Its card and its questions show only there. */
  readonly place: string;
  workflowName?: string;
  /** The request to save it has left, and has not been refused. */
  mayBeSaved?: boolean;
  savedWorkflowId?: string;
  submitForReview?: boolean;
  failure?: RecordingFailure;
}

export interface RecordingFailure {
  readonly message: string;
  readonly code: string;
  /** False when only another recording can help. */
  readonly retryable: boolean;
}

export const needsReview = (phase: RecordingPhase) =>
  phase.name === 'pending' && phase.failure?.code === 'WORKFLOW_APPROVAL_REQUIRED';

const counted = (count: number, what: string) => `${count} captured ${what}${count === 1 ? '' : 's'}`;

/** What a recording says beside a page that it doesn't record. */
export const ELSEWHERE = ['Not recorded here', 'Your recording goes on in its own tab.'] as const;

type Wording = readonly [state: RecordingCard['state'], title: string, detail: string, primaryLabel: string];

/** `isElsewhere`: another page than the recorded one is on screen. */
export function cardWording(phase: RecordingPhase, isBusy: boolean, isElsewhere: boolean): Wording {
  if (phase.name === 'pending') return isBusy ? testing(phase) : waiting(phase);
  if (phase.name === 'recording') {
    if (isElsewhere && !isBusy) return ['recording', ...ELSEWHERE, 'Stop'];
    const detail = phase.isFilledIn
      ? 'What you had already filled in here isn’t recorded: enter it again if it belongs to the workflow. Stop before the final action.'
      : 'Perform the workflow, then stop before the final action.';
    return ['recording', 'Recording in progress', detail, isBusy ? 'Stopping…' : 'Stop'];
  }
  if (phase.name === 'teaching' && phase.wasEmpty) {
    const detail = 'Try again and perform at least one action on the page before stopping.';
    return ['empty', 'No actions captured', detail, isBusy ? 'Starting…' : 'Try recording again'];
  }
  const detail = 'Use the page normally. Login details are not recorded.';
  return ['ready', 'Ready to record', detail, isBusy ? 'Starting…' : 'Start recording'];
}

function testing({ savedWorkflowId, failure, submitForReview }: PendingRecording): Wording {
  if (submitForReview === undefined) {
    const detail = 'It is checked and saved first. The test begins after the question about sharing it.';
    return ['testing', 'Saving automation', detail, 'Working…'];
  }
  const detail = 'Replaying the captured actions against the live page and verifying the result…';
  return [
    'testing',
    savedWorkflowId && failure ? 'Retrying automation' : 'Testing automation',
    detail,
    'Working…',
  ];
}

function waiting(pending: PendingRecording): Wording {
  const { failure, savedWorkflowId, actionCount } = pending;
  if (!failure) {
    const detail = `${counted(actionCount, 'action')}. Save and test the automation before keeping it.`;
    return ['ready-to-save', 'Recording ready to verify', detail, 'Save & test'];
  }
  if (needsReview(pending)) return ['needs-approval', 'Review required', failure.message, 'Review page'];
  const failed = (title: string, retry: string): Wording => [
    'error',
    title,
    failure.message,
    failure.retryable ? retry : 'Record again',
  ];
  if (failure.code === 'WORKFLOW_VALIDATION_UNAVAILABLE')
    return failed('AI verification unavailable', 'Retry verification');
  return savedWorkflowId
    ? failed('Replay needs attention', 'Retry test')
    : failed('Recording needs attention', 'Save & test');
}
