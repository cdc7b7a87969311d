import { isRecord, membersOf } from '#shared/checks.ts';
import type { AgentExecutionSnapshot } from '#shared/turns/running.ts';
import type { ApiResponse } from '../../../../contracts/globals/api.ts';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskPageContext } from '../../../../contracts/tasks/conversation/task-history-menu.ts';
import type {
  TaskRestorePage,
  TaskRestoreSources,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import { normalizedHttpUrl } from '../../../../page/utilities/url-utils.ts';
import { askedStepOf, reviewToken } from '../../answers/approvals/pending-approval.ts';
import { proposals } from '../../answers/approvals/proposals.ts';
import { pageContext } from '../saving/page-context.ts';

export type RestorableTask = TaskTabSnapshot & { readonly id: string };

export interface LoadedTask {
  readonly entry: RestorableTask;
  /** The last turn as the runtime knows it, while the task still counts as working. */
  readonly execution: AgentExecutionSnapshot | null;
  /** Nobody knows then whether the turn goes on. */
  readonly lookupFailed: boolean;
  readonly pageContext: TaskPageContext | null;
  /** Whether a turn has begun since, which what was loaded doesn't know of and which shows the task itself. */
  readonly isOutdated: () => boolean;
}

type FoundTurn = Pick<LoadedTask, 'entry' | 'execution' | 'lookupFailed'>;
type IsCurrent = () => boolean;

const UNAVAILABLE = 'Could not load this task because its saved history is unavailable.';

/** Finds the newest state of a task: in its tab, in the runtime, or in the turn that still works on it. */
export function createTaskLoader(page: TaskRestorePage, { request }: Pick<TaskRestoreSources, 'request'>) {
  const { stores, streaming } = page;
  const { taskTabs, browser } = stores;

  async function load(taskId: string, isCurrent: IsCurrent): Promise<LoadedTask | null> {
    const held = taskTabs.get(taskId)?.snapshot;
    const entry = held ?? (await read(taskId, isCurrent));
    if (!entry) return null;
    const found = await findTurn({ ...entry, id: taskId }, isCurrent);
    if (!found) return null;
    await hearOfSteps(found.entry);
    if (!isCurrent()) return null;
    bindPage(found.entry);
    return {
      ...found,
      isOutdated: () => held != null && taskTabs.get(taskId)?.snapshot?.lastTurnId !== held.lastTurnId,
      pageContext: pageContext(found.entry, page.assistant.pageOfChat(taskId)?.url),
    };
  }

  /**
   * Asks the runtime how the steps of a saved task stand. Who decided one may have done so in another window
   * or before the application ended.
   */
  async function hearOfSteps({ id, messages = [], result }: RestorableTask): Promise<void> {
    const asked = messages
      .filter(({ decision }) => !decision)
      .map((message) => reviewToken(askedStepOf(message)?.execution));
    // Until a later question is answered, the result still is what was asked before it.
    const tokens = [...asked, reviewToken(result?.execution)];
    const isOpen = (token: string) => token !== '' && (proposals.get(token)?.state ?? 'waits') === 'waits';
    if (tokens.some(isOpen)) await proposals.load(id).catch(() => undefined);
  }

  async function read(taskId: string, isCurrent: IsCurrent): Promise<TaskTabSnapshot | null> {
    const response = await ask(taskId);
    const saved = response.ok ? await savedTask(response) : null;
    if (!isCurrent()) return null;
    if (response.status === 404) throw Object.assign(new Error(UNAVAILABLE), { retryable: false });
    if (!response.ok) throw new Error(`Could not load this task (HTTP ${response.status}).`);
    if (!saved) throw new Error(UNAVAILABLE);
    return saved;
  }

  async function findTurn(entry: RestorableTask, isCurrent: IsCurrent): Promise<FoundTurn | null> {
    if (entry.result?.status !== 'working') return { entry, execution: null, lookupFailed: false };
    const isRunHere = isTurnRunHere(page, entry.id);
    let lookupFailed = false;
    const execution = await streaming.getServiceExecution(entry.id, entry.lastTurnId ?? '').catch(() => {
      lookupFailed = true;
      return null;
    });
    if (!isCurrent()) return null;

    const isSaved = execution?.state === 'terminal' && execution.historyPersisted;
    // What this page waits for comes by itself, and whole: the history has no secrets, not even in what is to be approved.
    if (isRunHere || (execution && !isSaved)) return { entry, execution, lookupFailed };
    const response = await ask(entry.id).catch(() => null);
    const fresh = response?.ok ? await savedTask(response) : null;
    if (!isCurrent()) return null;
    const latest = fresh ? { ...fresh, id: entry.id } : entry;
    // How one turn ended says nothing of the next, which may have begun since the entry was kept.
    if (latest.lastTurnId !== entry.lastTurnId) return findTurn(latest, isCurrent);
    return { entry: latest, execution, lookupFailed };
  }

  function bindPage(entry: RestorableTask): void {
    const { kind, url } = entry.browserContext ?? {};
    const address = kind === 'task' ? normalizedHttpUrl(url) : '';
    const open = browser.snapshot().openBrowserPageState;
    const native = address && taskTabs.restorableNativePage(entry.id, open);
    if (!native) return;
    taskTabs.open(entry.id, page.recentTasks.displayTaskTitle(entry), tabOptions(page, entry));
    taskTabs.bindBrowserContext(entry.id, native.id, address);
  }

  const ask = (taskId: string) => request(`/api/task-history/${encodeURIComponent(taskId)}`);

  return load;
}

export function isTurnRunHere({ stores }: Pick<TaskRestorePage, 'stores'>, taskId: string): boolean {
  return (
    stores.task.resources.workspaceTurns.has(taskId) || stores.scopes.current(taskId, 'workspace') !== null
  );
}

export function tabOptions({ stores }: Pick<TaskRestorePage, 'stores'>, entry: RestorableTask) {
  return {
    privateSession: entry.privateSession === true,
    spaceId: stores.workspace.snapshot().activeSpaceId,
    presentation: entry.presentation,
  };
}

async function savedTask(response: ApiResponse): Promise<TaskTabSnapshot | null> {
  const { ok, task } = membersOf(await response.json());
  return ok !== false && isRecord(task) ? task : null;
}
