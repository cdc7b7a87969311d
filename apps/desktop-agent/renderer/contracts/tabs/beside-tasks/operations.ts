import type { ConversationMessage as SavedMessage } from '#shared/turns/history.ts';
import type { TaskExecutionController } from '../../tasks/task-execution-controller.ts';
import type { TaskResult } from '../../tasks/task-turn.ts';

/** A task and the page that it works on. */
export interface BrowserTaskOperations
  extends Pick<
    TaskExecutionController,
    'openLoginForExecution' | 'prepareBrowserForResult' | 'openExternalAuthorizationUrl'
  > {
  openWorkflowTeachingBrowser(options: { readonly preserveCurrentPage: boolean }): Promise<unknown>;
  /** Goes on with the task by itself once the user has signed in on the page. */
  scheduleLoginContinuationCheck(page: {
    readonly loading: boolean;
    readonly url: string;
    readonly title: string;
  }): void;
  /** Shows the task beside the page on screen. */
  enterCompactBrowserTaskMode(options?: { readonly instant?: boolean }): void;
}

/** A saved conversation about a website, as it goes on beside the page. */
export interface PageChat {
  readonly taskId: string;
  readonly revision: number;
  readonly lastTurnId: string;
  readonly command: string;
  readonly result: TaskResult;
  readonly status: 'needs_input' | 'completed' | 'blocked';
  readonly startedAt: string;
  readonly privateSession: boolean;
  readonly messages: readonly SavedMessage[];
}

export interface AssistantOperations {
  /** The open page beside which this conversation goes on; the empty text without one. */
  pageChatUrl(taskId: string): string;
  /** Opens the conversation beside the page, in place of what was being written there. */
  showPageChat(
    pageId: string,
    chat: PageChat,
    page: { readonly url: string; readonly duration: number },
  ): void;
  updateAssistantDockVisibility(): void;
  setBrowserComposerOpen(open: boolean, options?: { readonly focus?: boolean }): void;
  /** Whether the task on screen owns the page beside it, or speaks about it. */
  currentTaskBelongsToBrowserView(): boolean;
  hasDirtySessionForHomeReturn(): boolean;
  isDefaultHomeSurface(): boolean;
  isNewTaskComposerSurface(): boolean;
}
