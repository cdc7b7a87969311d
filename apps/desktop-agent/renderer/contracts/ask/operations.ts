import type { PageChatOperations } from '../tabs/beside-tasks/operations.ts';
import type { AgentBuilderChat, AskTask, AskTurns } from './session.ts';

/** Ask, as the rest of the page uses it. */
export interface AskOperations
  extends PageChatOperations,
    Pick<AskTurns, 'runAssistantTask' | 'stopAssistantGeneration'>,
    Pick<AgentBuilderChat, 'showAgentBuilderDraft' | 'leaveAgentBuilderDraft'> {
  /** The latest turn of the conversation beside a page; of the one on screen unless another is named. */
  askTask(viewId?: string): AskTask | null;
  /** Begins a new task about the website on screen. True when that task has taken the page over. */
  startWebsiteThread(): Promise<boolean>;
}
