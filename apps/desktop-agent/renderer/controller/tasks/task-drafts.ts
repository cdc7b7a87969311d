import type { ChangeDraft } from '../../contracts/voice/voice-input.ts';
import type { PageParts } from '../page-parts.ts';

interface Draft {
  readonly text: string;
  readonly isPrivate: boolean;
}

/**
 * What was written to each task and not sent. The text of the task on screen is in the composer, and the others wait
 * here. `changed` is called when one of those changes: the composer is watched.
 */
export function createTaskDrafts(page: PageParts, changed: () => void) {
  const { task, taskTabs, privacy } = page.stores;
  const composer = window.OrvanRenderer.surfaceState('taskComposer');
  const waiting = new Map<string, Draft>();
  /** The task whose text is in the composer. */
  let composedTaskId = task.snapshot().currentTaskId;

  const composed = () => composer.get('command').value ?? '';
  const isPrivateTask = (taskId: string) => taskTabs.get(taskId)?.incognito === true;

  function change(taskId: string, changeText: (text: string) => string, isPrivate = false): void {
    if (taskId !== composedTaskId) {
      const draft = waiting.get(taskId) ?? { text: '', isPrivate };
      waiting.set(taskId, { ...draft, text: changeText(draft.text) });
      return;
    }
    composer.patch('command', { value: changeText(composed()) });
    page.taskView.resizeFollowupComposer();
    // While a turn runs, the button stops it only as long as there is nothing to send.
    page.turns.syncWorkspaceGenerationControl();
  }

  return {
    isPrivateTask,
    change,
    textOf: (taskId: string): string =>
      taskId === composedTaskId ? composed() : (waiting.get(taskId)?.text ?? ''),
    all(): ReadonlyMap<string, Draft> {
      const onScreen = { text: composed(), isPrivate: privacy.isCurrent() };
      return new Map(composedTaskId ? [...waiting, [composedTaskId, onScreen]] : waiting);
    },
    /** Takes the text of a task away that is not on screen. */
    takeOut(taskId: string): string | undefined {
      const draft = waiting.get(taskId);
      waiting.delete(taskId);
      return draft?.text;
    },
    forgetClosedTasks(): void {
      for (const taskId of waiting.keys()) if (!taskTabs.get(taskId)) waiting.delete(taskId);
    },
    /** The text in the composer of the task on screen. It can be changed at any later moment. */
    onScreen(): ChangeDraft | undefined {
      const taskId = composedTaskId;
      if (!taskId) return undefined;
      const isPrivate = privacy.isCurrent() || isPrivateTask(taskId);
      return (changeText) => {
        change(taskId, changeText, isPrivate);
        changed();
      };
    },
    /** Changes the composer to the text of the task that has come on screen. False when that is the same one. */
    changeTask(): boolean {
      const { currentTaskId } = task.snapshot();
      if (currentTaskId === composedTaskId) return false;
      const text = composed();
      // The privacy of the next task is set after its id.
      const isPrivate = privacy.isCurrent() || (composedTaskId !== null && isPrivateTask(composedTaskId));
      if (composedTaskId && text) waiting.set(composedTaskId, { text, isPrivate });
      // Whoever writes while a task starts writes to that task.
      const typed = composedTaskId ? '' : text;
      const kept = currentTaskId ? waiting.get(currentTaskId)?.text : '';
      if (currentTaskId) waiting.delete(currentTaskId);
      composedTaskId = currentTaskId;
      composer.patch('command', { value: joined(kept, typed) });
      page.taskView.resizeFollowupComposer();
      return true;
    },
  };
}

/** Texts that were written apart, as one. */
export const joined = (...texts: readonly (string | undefined)[]) => texts.filter(Boolean).join('\n\n');
