/*
 * Holds one privacy flag for the task on screen and mirrors it in the app's class, the header and
 * the composer. Whether the draft is private is kept apart and left to the draft object.
 */
import type { TaskPrivacy, TaskPrivacySources } from '../../contracts/globals/task-privacy.ts';
import type { SurfaceState } from '../../contracts/surface-state.ts';
import { messagePlaceholder } from './message-placeholder.ts';

export function createTaskPrivacyController(
  { draft, app, currentTaskId }: TaskPrivacySources,
  surfaceState: SurfaceState,
): TaskPrivacy {
  let isPrivate = false;

  return Object.freeze({
    isDraft: () => draft.isDraft(),
    setDraft: (enabled: unknown) => draft.setDraft(enabled),
    isCurrent: () => isPrivate,
    // The flag isn't stored by task id: once currentTaskId() changes, it applies to the new task
    // until setCurrent is called again.
    isTaskPrivate: (taskId: string | null | undefined) =>
      Boolean(taskId) && taskId === currentTaskId() && isPrivate,
    setCurrent(enabled: unknown) {
      isPrivate = Boolean(enabled);
      app?.classList.toggle('is-private-task', isPrivate);
      surfaceState('taskHeader').patch('task-private-indicator', { hidden: !isPrivate });
      surfaceState('taskComposer').patch('followup-voice-mode', { hidden: isPrivate });
      surfaceState('taskComposer').patch('command', { placeholder: messagePlaceholder(isPrivate) });
      return isPrivate;
    },
  });
}
