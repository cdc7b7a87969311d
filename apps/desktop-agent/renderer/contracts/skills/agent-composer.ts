import type { TaskPresentationContract } from '../globals/task-tabs.ts';
import type { Execution } from '../tasks/operations.ts';

/** Places the composer of a task where it is pinned to the window. */
export interface AgentComposerFeature {
  configure(page: {
    readonly presentation: () => ComposerPresentation;
    readonly subscribe: (listener: () => void) => () => void;
  }): void;
  /** Takes the placement away, for good. */
  dispose(): void;
}

export interface ComposerPresentation {
  readonly execution: Execution;
  readonly contract: TaskPresentationContract | null;
  readonly browserVisible: boolean;
}
