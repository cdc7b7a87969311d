import { listOf, textOf } from '#shared/checks.ts';
import type { JobSearchState } from '#shared/jobs/job-search.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskRestorePage } from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { isTurnRunHere, type LoadedTask } from './load-task.ts';

const READY =
  'The previous search was interrupted. Your saved preferences are ready—review them and choose Find matching jobs to retry.';

/**
 * Lets a job search go on whose task holds nothing to go on with: one that ended before its first answer, and one that
 * ran by itself.
 */
export async function recoverJobSearch(
  page: Pick<TaskRestorePage, 'stores' | 'history' | 'jobSearch'>,
  loaded: LoadedTask,
): Promise<LoadedTask> {
  const { entry, execution, lookupFailed } = loaded;
  const { result } = entry;
  const isGoingOn = lookupFailed || execution?.state === 'running' || isTurnRunHere(page, entry.id);
  const isScheduled = result?.execution?.action === 'job_search' && result.status !== 'working';
  const isInterrupted = actionFrom(entry.presentation?.action) === 'job_search_chat' && isLeftEmpty(result);
  if (isGoingOn || !(isScheduled || isInterrupted)) return loaded;

  const reply = await page.jobSearch.request({ taskId: entry.id }).catch(() => null);
  const state = reply?.execution?.jobSearchState;
  if (!state) return loaded;
  const { ok, status, assistantMessage } = isScheduled
    ? result
    : { ok: true, status: 'needs_input', assistantMessage: READY };
  const recovered: TaskResult = {
    ...reply,
    ok,
    status,
    assistantMessage,
    execution: {
      ...reply.execution,
      jobSearchState: { ...state, stage: isScheduled ? state.stage : 'review' },
    },
  };
  const messages = entry.messages ?? [];
  const isAnswered = messages.at(-1)?.role === 'assistant';
  const saved = {
    ...entry,
    result: page.history.historySafeResult(recovered),
    messages: isAnswered ? messages : [...messages, { role: 'assistant' as const, text: READY }],
    updatedAt: new Date().toISOString(),
  };
  if (!entry.privateSession) void page.history.saveTaskHistory(saved).catch(() => null);
  return { ...loaded, entry: saved };
}

function isLeftEmpty(result: TaskResult | null | undefined): boolean {
  const { status, execution } = result ?? {};
  const state = execution?.jobSearchState;
  const isEmpty = !state || state.initializing === true || holdsNothing(state);
  if (status === 'working') return isEmpty;
  return (
    status === 'blocked' && execution?.reason === 'result_presentation_failed' && Boolean(state) && isEmpty
  );
}

function holdsNothing({ stage, conversation, inputs = {} }: Partial<JobSearchState>): boolean {
  const { roles, locations, preferences, preferencesExtra, experience, linkedinUrl } = inputs;
  const lists = [conversation, roles, locations].map(listOf);
  const texts = [preferences, preferencesExtra, experience, linkedinUrl];
  return (
    stage === 'searching' &&
    lists.every(({ length }) => length === 0) &&
    texts.every((text) => textOf(text).trim() === '')
  );
}
