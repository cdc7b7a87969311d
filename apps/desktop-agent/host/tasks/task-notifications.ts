import { setTimeout as pause } from 'node:timers/promises';
import { logFailure } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import { maskMessage, maskText } from '#shared/secrets/typed-secrets.ts';
import type { TaskNotice, TaskNoticeResult } from '#shared/tasks/contract.ts';
import { isThreadId } from '#shared/turns/thread-id.ts';
import type { Notifications, ShownNotification } from '#shell/types/index.ts';
import { showNativeNotification } from '../app/native-notifications.ts';
import { createNotifiedTasks } from './notified-tasks.ts';

const LONGEST_TITLE = 120;
const LONGEST_BODY = 500;
/**
 * How long to wait for the window in front. Each tells for itself whether it shows a step that waits. The one
 * in front may be the last to do so.
 */
const FRONT_ANSWERS_WITHIN_MS = 1500;

/** Announces each task, and each step that waits for approval, once. What could not be announced may be tried again. */
export function createTaskNotifier(
  notifications: Notifications,
  openTask: (taskId: string) => unknown,
  hasFocus: () => boolean = () => false,
) {
  const notified = createNotifiedTasks();
  /**
   * The notifications that ask for something, by the token of what is asked. Null while the system is still
   * showing it.
   */
  const asking = new Map<string, ShownNotification | null>();

  /** `isInFront`: the person has the window before them that tells of it. */
  async function notifyTask(notice: TaskNotice, isInFront = false): Promise<TaskNoticeResult> {
    const taskId = textOf(notice.taskId).trim();
    if (!isThreadId(taskId)) return { ok: false };
    if (notice.isOnScreen && hasFocus()) {
      // The other windows, which don't show it, tell of it, too.
      if (isInFront && notice.approvalToken) withdraw(notice.approvalToken);
      return { ok: true };
    }
    if (notice.approvalToken && !isInFront && hasFocus()) await pause(FRONT_ANSWERS_WITHIN_MS);
    const announced = textOf(notice.approvalToken) || taskId;
    if (!notified.note(announced)) return { ok: true, duplicate: true };
    if (notice.approvalToken) asking.set(announced, null);
    const shown = await showNativeNotification(
      {
        // The system keeps notifications, and shows them while the screen is locked.
        title: maskMessage(notice.title || `${BRAND_NAME} task update`).slice(0, LONGEST_TITLE),
        body: maskText(notice.body || `Open ${BRAND_NAME} to review the task.`).slice(0, LONGEST_BODY),
        silent: true,
        onClick: () => openTask(taskId),
        onClose: () => asking.delete(announced),
        onFailed: () => notified.forget(announced),
      },
      notifications,
    );
    if (!shown) {
      asking.delete(announced);
      notified.forget(announced);
      return { ok: false };
    }
    if (asking.has(announced)) asking.set(announced, shown);
    else if (notice.approvalToken) await shown.close().catch(logFailure);
    return { ok: true, placement: 'native' };
  }

  /** Takes a notification back: nobody is asked any more for what has been decided. */
  function withdraw(approvalToken: string): void {
    notified.note(approvalToken);
    asking.get(approvalToken)?.close().catch(logFailure);
    asking.delete(approvalToken);
  }

  return Object.freeze({ notifyTask, withdraw });
}
