// The ways in which a run ends without its goal: it asks the user, or it stops.
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { browserActionTrace } from '#shared/tasks/browser-action-trace.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { type Reason, reasonFrom } from '#shared/turns/reasons.ts';
import { browserActionError } from '../evidence/action-error.ts';
import { findNode, snapshotNodes } from '../session/snapshot-text.ts';
import { SENT_EARLIER } from '../steps/task-pages.ts';
import { attemptedEntries, hasSent, isSiteDiscovery, logEvent, type RunState } from './run-state.ts';
import { TAKEN_PAGE } from './taken-page.ts';
import { leftPresses, unsentNote } from './unsent-presses.ts';

export const MAY_ONLY_READ = "I was only allowed to read here. Say 'go ahead' and I'll fill it in.";

/** What every result of a run has. */
export function runRecord({ action, page, task }: RunState) {
  return {
    action,
    url: page.url(),
    trace: task.journal,
    browserActionTrace: browserActionTrace(task.diagnostics),
  };
}

export function stop(run: RunState, reason: Reason, message: string): TaskExecution {
  run.progress.report(isSiteDiscovery(run) ? 'native_stopped' : 'stopped');
  const outcomeUnknown = hasSent(run) || run.uncertainInput;
  return {
    ...runRecord(run),
    ok: false,
    reason,
    message: withSent(run, message),
    collectedResults: run.results.read(),
    outcomeUnknown,
    retryable: !outcomeUnknown,
    partialProgress: run.task.journal.some(({ ok }) => ok),
    failureStage: run.stage,
    verification: { verified: false },
    browserStageTimings: run.progress.timings(),
  };
}

/**
 * The message with a word on an approved step on the way, as the conversation still says that it has not been submitted,
 * and one on what was held back, as the page shows that as done.
 */
function withSent(run: RunState, message: string): string {
  const sent = hasSent(run) && !run.committed && (hasAskedSince(run) ? ASKED_SINCE : SENT_EARLIER);
  const told = sent ? `${sent} ${message}` : message;
  const unsent = !run.readOnly && unsentNote(leftPresses(run));
  return unsent ? `${told}\n\n${unsent}` : told;
}

const ASKED_SINCE =
  'What you approved earlier was pressed, and the page then opened a box that may ask whether to go on.';

/** Whether a dialog is open that was not there when the approved step was taken. */
const hasAskedSince = ({ observation, seenBeforeCommit }: RunState): boolean =>
  snapshotNodes(observation.snapshot).some(
    ({ role, reference }) =>
      /^(?:alert)?dialog$/.test(role) && reference !== null && !findNode(seenBeforeCommit, reference),
  );

/** Leaves the page as it is and keeps the task. Not after a commitment: going on could send it again. */
export function askUser(
  run: RunState,
  message: string,
  details: Pick<TaskExecution, 'reason' | 'retryable' | 'waitingFor'> = {},
): TaskExecution {
  if (run.committed) {
    // The site may have refused it, and the message be about that. Or the person has not let the page go.
    const warning = 'The approved action ran once. Check the page before starting another attempt.';
    return stop(run, 'browser_commit_unverified', `${message}\n\n${warning}`);
  }
  const { action, goal, page } = run;
  return {
    ...runRecord(run),
    ok: false,
    reason: 'browser_input_required',
    needsUserInput: true,
    message: withSent(run, message),
    preserveCurrentPage: true,
    verification: { verified: false },
    pendingTask: {
      action,
      originalCommand: goal,
      description: goal,
      url_or_query: page.url(),
      isPartlySent: hasSent(run),
    },
    ...details,
  };
}

/** What an error comes to that no turn has dealt with. */
export function endAfterError(run: RunState, error: unknown): TaskExecution {
  const code = errorCode(error);
  // A tab that is gone looks like one that is still on its way.
  const isClosed = code === 'browser_capture_pending' && run.page.isClosed();
  const reason = isClosed ? 'BROWSER_PAGE_CLOSED' : reasonFrom(code);
  const isHarmless = !hasSent(run) && !run.uncertainInput;
  if (isHarmless && reason === 'browser_capture_pending') {
    run.progress.report('capture');
    const message =
      'The page is still preparing a stable browser image. Wait for it to finish loading, then continue; no browser action was repeated.';
    return askUser(run, message, { reason, retryable: true, waitingFor: 'browser_viewport' });
  }
  if (isHarmless && reason === 'browser_protection_check_pending') {
    run.progress.report('inspect_wait');
    return askUser(run, errorMessage(error), {
      reason,
      retryable: true,
      waitingFor: 'browser_page_inspection',
    });
  }

  // The person has to sign in on the way to the goal, and then the task goes on from there.
  if (code === 'browser_protected_page' && hasSent(run) && !run.committed && !run.uncertainInput)
    return askUser(run, errorMessage(error), { reason: code });

  run.options.onError?.(error);
  const { stage, committed, task } = run;
  const actionAttempted = attemptedEntries(run).length > 0;
  const diagnostic = browserActionError(error, { stage, actionAttempted });
  const observationStage = stage === 'observe' ? run.progress.stage : null;
  const tool = task.diagnostics.at(-1)?.tool ?? null;
  const facts = {
    engine: 'playwright_mcp',
    stage,
    observationStage,
    tool,
    committed,
    actionAttempted,
    diagnostic,
  };
  logEvent(run, 'browser_action_failed', facts, 'warn');
  task.diagnostics.push({
    tool: stage,
    description: `Stopped during ${stage}`,
    status: 'failed',
    error: diagnostic,
  });
  return stop(run, reason || reasonWithoutCode(run), explain(run, error, diagnostic));
}

function reasonWithoutCode({ signal, committed }: RunState): Reason {
  if (signal?.aborted) return 'browser_cancelled';
  return committed ? 'browser_commit_unverified' : 'browser_execution_failed';
}

function explain(run: RunState, error: unknown, diagnostic: string): string {
  const code = errorCode(error);
  if (code === TAKEN_PAGE) {
    return run.committed
      ? `${errorMessage(error)} The approved action may have run, but I could not see what came of it.`
      : errorMessage(error);
  }
  if (run.committed) {
    return 'The approved action may have executed, but its outcome could not be verified. Do not retry it without checking the page.';
  }
  if (run.uncertainInput) {
    return 'A browser input was attempted, but its result could not be confirmed. Check the page before continuing; the input was not repeated.';
  }
  if (run.page.context().browser()?.isConnected() === false) {
    return 'The browser had to restart, so the work in it ended.';
  }
  if (run.page.isClosed()) return 'The tab was closed, so the work in it ended.';
  if (code === 'browser_protected_page') return errorMessage(error);
  const isUntouched = run.stage === 'observe' && attemptedEntries(run).length === 0;
  if (isUntouched || code === 'BROWSER_CANVAS_TARGET_CHANGED' || code === 'BROWSER_CLICK_NOT_DISPATCHED') {
    return diagnostic;
  }
  return 'Browser execution stopped before a verified outcome. Review the page before retrying.';
}
