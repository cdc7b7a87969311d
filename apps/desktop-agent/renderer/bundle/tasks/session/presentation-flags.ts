import type { TaskPresentationFlags, TaskSessionState } from '../../../contracts/tasks/task-session.ts';

/** The class of the app element that shows each flag. */
export const PRESENTATION_CLASSES: Readonly<Record<keyof TaskPresentationFlags, string>> = Object.freeze({
  awaitingLogin: 'is-awaiting-login',
  agentInputPending: 'is-agent-input-pending',
  workflowTeaching: 'is-workflow-teaching',
  directAnswer: 'is-direct-answer',
  conversationalWait: 'is-conversational-wait',
  threadHistory: 'has-thread-history',
});

type Flag = keyof TaskPresentationFlags;

const NO_FLAGS: TaskPresentationFlags = Object.freeze({
  awaitingLogin: false,
  agentInputPending: false,
  workflowTeaching: false,
  directAnswer: false,
  conversationalWait: false,
  threadHistory: false,
});

export type PresentationFlagStore = Pick<
  TaskSessionState,
  | 'presentation'
  | 'setPresentation'
  | 'deletePresentation'
  | 'suspendPresentation'
  | 'resumePresentation'
  | 'isPresentationSuspended'
>;

/** The flags of every task, kept while another one is on screen. */
export function createPresentationFlagStore(currentTaskId: () => string | null): PresentationFlagStore {
  const flagsOf = new Map<string, TaskPresentationFlags>();
  const suspended = new Set<string>();
  const presentation = (taskId: string | null = currentTaskId()) => flagsOf.get(taskId ?? '') ?? NO_FLAGS;

  return {
    presentation,
    setPresentation(flags: Partial<TaskPresentationFlags>, taskId: string | null = currentTaskId()) {
      if (!taskId) return false;
      const next = Object.entries(flags).map(([name, value]) => [knownFlag(name), Boolean(value)]);
      flagsOf.set(taskId, Object.freeze({ ...presentation(taskId), ...Object.fromEntries(next) }));
      return true;
    },
    deletePresentation(taskId: string) {
      flagsOf.delete(taskId);
      suspended.delete(taskId);
    },
    suspendPresentation: (taskId: string) => {
      suspended.add(taskId);
    },
    resumePresentation: (taskId: string) => {
      suspended.delete(taskId);
    },
    isPresentationSuspended: (taskId: string) => suspended.has(taskId),
  };
}

/** Sets flags of a task and shows them when it is the task on screen; without a task only shows them. */
export function setTaskPresentation(
  session: TaskSessionState,
  app: Element | null,
  flags: Partial<TaskPresentationFlags>,
  taskId: string | null = session.snapshot().currentTaskId,
): boolean {
  if (!taskId) {
    showFlags(app, flags);
    return true;
  }
  const isStored = session.setPresentation(flags, taskId);
  const isShown = taskId === session.snapshot().currentTaskId && !session.isPresentationSuspended(taskId);
  if (isStored && isShown) showFlags(app, session.presentation(taskId));
  return isStored;
}

function showFlags(app: Element | null, flags: Partial<TaskPresentationFlags>): void {
  for (const [name, value] of Object.entries(flags)) {
    app?.classList.toggle(PRESENTATION_CLASSES[knownFlag(name)], Boolean(value));
  }
}

function knownFlag(name: string): Flag {
  if (!Object.hasOwn(PRESENTATION_CLASSES, name)) throw new Error(`Unknown task presentation flag: ${name}`);
  return name as Flag;
}
