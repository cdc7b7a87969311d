import type {
  TaskHistoryServices,
  TaskRestoreOptions,
} from '../../contracts/tasks/conversation/operations.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import type { LastTask } from './last-task.ts';

type TaskRestore = Pick<TaskHistoryServices, 'restoreTaskHistory' | 'restoreLastWorkspaceSession'>;

/** One that was overtaken has not failed: something else was asked for before the task was there. */
type RestoreOutcome = 'restored' | 'failed' | 'overtaken';

const LONGEST_FRAME_MS = 100;

/** Waits for the next frame, or a moment. A hidden window draws none; its tasks go on all the same. */
function nextFrameOrMoment(): Promise<unknown> {
  return new Promise((resolve) => {
    requestAnimationFrame(resolve);
    setTimeout(resolve, LONGEST_FRAME_MS);
  });
}

/** Every way back into a saved task goes through here: the one asked for last wins. */
export function createTaskRestore(page: PageParts, lastTask: LastTask): TaskRestore {
  const { task, workspace } = page.stores;
  const createEngine = () =>
    feature('taskHistoryRestore').createTaskHistoryRestore(page, {
      request: window.OrvanApi.request,
      host: window.orvanBrowser,
      presentation: window.OrvanTaskPresentation,
      selectLastWorkspaceTask: lastTask.select,
    });
  // It works on the whole page, which is not complete before the first restore.
  let engine: ReturnType<typeof createEngine> | undefined;

  async function restore(
    taskId: string,
    options: TaskRestoreOptions,
    onFailure?: (failure: unknown) => void,
  ): Promise<RestoreOutcome> {
    if (options.givesWay && page.browserSurface.isPending({ mode: 'native', documentKind: 'web' }))
      return 'overtaken';
    const epoch = task.snapshot().taskRestoreEpoch + 1;
    const isCurrent = () => task.snapshot().taskRestoreEpoch === epoch;
    task.patch({ taskRestoreEpoch: epoch });
    const lease = workspace.beginTaskRestore();
    engine ??= createEngine();
    let isRestored = false;
    try {
      isRestored = await engine.restoreTaskHistorySnapshot(taskId, options, epoch);
    } catch (failure) {
      if (isCurrent()) onFailure?.(failure);
    }
    const isOvertaken = !isCurrent();
    if (isCurrent()) {
      await nextFrameOrMoment();
      await nextFrameOrMoment();
    }
    workspace.finishTaskRestore(lease);
    const isShown = isRestored && isCurrent() && task.snapshot().currentTaskId === taskId;
    if (isShown && !options.deferFollowUpsUntilTabReady) page.followUps.drain(taskId);
    if (isRestored) return 'restored';
    return isOvertaken ? 'overtaken' : 'failed';
  }

  async function restoreLastWorkspaceSession(): Promise<void> {
    const taskId = (await page.unsentText.taskBegun()) || page.tabStrip.ownTaskFor(lastTask.read());
    if (!taskId || !page.assistant.isDefaultHomeSurface()) return;
    // The Space used last may be that of another window, and the task would move there.
    const tab = page.stores.taskTabs.get(taskId);
    if (tab) await page.spaces.beginIn(tab.spaceId);
    // Nobody asked for this task just now, so a failure leads to Home and not to a card about it.
    const outcome = await restore(taskId, { taskTab: true, reopenEvidence: true });
    if (outcome === 'restored' || lastTask.read() !== taskId) return;
    if (outcome === 'overtaken') {
      // The next start opens what was asked for instead.
      if (!lastTask.isShown(taskId)) lastTask.forget(taskId);
      return;
    }
    lastTask.forget(taskId);
    page.stores.taskTabs.close(taskId);
    page.browser.renderOpenBrowserPages();
    feature('toast').show('The task you had open couldn’t be restored. You can go on with a new one.');
  }

  return Object.freeze({
    async restoreTaskHistory(taskId: string, options: TaskRestoreOptions = {}) {
      const showFailure = (failure: unknown) => page.browser.showTaskRestoreError(taskId, failure);
      return (await restore(taskId, options, showFailure)) === 'restored';
    },
    restoreLastWorkspaceSession,
  });
}
