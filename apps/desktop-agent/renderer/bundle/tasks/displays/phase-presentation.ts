/*
 * Keeps the phase classes on the app element in step with the selected task. `show` reads all
 * sources afresh, so it makes no difference which of them reported a change; it runs once while
 * binding and again on each report. `phaseClasses` speaks for the task, and the shell's own phase
 * is used when it has nothing to say. The returned function ends the subscriptions.
 */
import type { WorkspaceSnapshot } from '../../../contracts/globals/workspace-state.ts';
import type { TaskPhaseBinding } from '../../../contracts/tasks/task-execution.ts';
import type { TaskPhase } from '../../../contracts/tasks/task-session.ts';

/**
 * Each of these names is toggled on every run, which is how the classes of the phase before
 * disappear.
 */
const PHASE_CLASSES = ['is-working', 'is-complete', 'is-needs-input'] as const;
type PhaseClasses = readonly (typeof PHASE_CLASSES)[number][];

const OF_PHASE: Readonly<Record<TaskPhase['phase'], PhaseClasses>> = Object.freeze({
  idle: [],
  working: ['is-working'],
  complete: ['is-complete'],
  needs_input: ['is-complete', 'is-needs-input'],
});
const OF_SHELL: Readonly<Record<WorkspaceSnapshot['shellPhase'], PhaseClasses>> = Object.freeze({
  '': [],
  task_launch: ['is-working'],
  workflow_teaching: ['is-complete', 'is-needs-input'],
});

export function bindSelectedTaskPhasePresentation({
  session,
  taskTabs,
  workspace,
  input,
  app,
  getPhaseSnapshot,
}: TaskPhaseBinding): () => void {
  function show(): void {
    const { currentTaskId } = session.snapshot();
    const shell = workspace.snapshot();
    const isAgentTask = currentTaskId && taskTabs.presentation(currentTaskId)?.kind === 'agentTask';
    const ofTask = phaseClasses({
      phase: getPhaseSnapshot(currentTaskId),
      taskId: currentTaskId,
      shell,
      hasStructuredInput: Boolean(isAgentTask && input?.describe(currentTaskId)),
    });
    // A visible task that is working wins over the shell. An idle task gives an empty list, so a
    // shell in "workflow_teaching" then sets its two classes.
    const classes = ofTask.length > 0 ? ofTask : OF_SHELL[shell.shellPhase];
    for (const name of PHASE_CLASSES) app?.classList.toggle(name, classes.includes(name));
  }

  // `input` may be absent and leaves undefined in this list, hence the optional call when the
  // subscriptions end.
  const ends = [
    session.subscribe(show),
    taskTabs.subscribeSnapshots(show),
    workspace.subscribe(show),
    input?.subscribe(show),
  ];
  show();
  return () => {
    for (const end of ends) end?.();
  };
}

/** What the phase of the selected task looks like; nothing while the user sees something else. */
export function phaseClasses({
  phase: { taskId: phaseTaskId, phase },
  taskId,
  shell: { selectedTabDocumentKind: kind, browserDocumentOwner },
  hasStructuredInput,
}: {
  readonly phase: Pick<TaskPhase, 'taskId' | 'phase'>;
  readonly taskId: string | null;
  readonly shell: Pick<WorkspaceSnapshot, 'selectedTabDocumentKind' | 'browserDocumentOwner'>;
  readonly hasStructuredInput: boolean;
}): PhaseClasses {
  const isShown = kind === 'task' || (kind === 'web' && browserDocumentOwner === 'task');
  // A phase that belongs to another task than the selected one is ignored.
  if (!taskId || phaseTaskId !== taskId || !isShown) return [];
  // The open card says itself that it waits.
  return phase === 'needs_input' && hasStructuredInput ? ['is-complete'] : OF_PHASE[phase];
}
