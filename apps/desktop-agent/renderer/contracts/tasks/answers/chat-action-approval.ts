import type { ApiRequest } from '../../globals/api.ts';
import type { ActionButton } from '../conversation/conversation.ts';
import type { TaskResult, TaskTurnOptions } from '../task-turn.ts';

/** The task that a button belongs to, also when the answer comes while another one is on screen. */
export interface ApprovedTask {
  isAlive(): boolean;
  isVisible(): boolean;
  tell(text: string): void;
  commit(result: TaskResult): void;
}

export interface ApprovalSources {
  readonly captureTask: () => ApprovedTask | null;
  readonly outputCommandFromDetails: () => string;
  readonly apiRequest: ApiRequest;
  readonly runAgentTurn: (command: string, options?: TaskTurnOptions) => Promise<unknown>;
  /** Takes the buttons of the message away: what they offered is decided. */
  readonly retireMessageActions: (button: ActionButton) => void;
}

export interface ChatActionApprovalFeature {
  /** What an "Approve" button of the conversation does. */
  createGrantPermissionAndRetry(sources: ApprovalSources): (button: ActionButton) => Promise<void>;
}
