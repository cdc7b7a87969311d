/** What the feedback form is opened for. Exactly one of the three kinds is true. */
export interface FeedbackOptions {
  readonly taskFeedback?: boolean;
  readonly answerFeedback?: boolean;
  readonly contentReport?: boolean;
  /** The summary that task feedback begins with. Without one the form is for any message to support. */
  readonly description?: string;
  /** The AI's text that the two other kinds are about. */
  readonly response?: string;
  /** What is written about a private task never reaches the disk. */
  readonly isPrivate?: boolean;
}

/** What a task's summary is made of. */
export interface FeedbackTask {
  readonly command?: string;
  readonly browserUrl?: string;
  /** The execution, or a result that holds it. */
  readonly execution?: object | null;
  readonly messages?: readonly { readonly role?: string; readonly text?: string }[];
}

export interface FeedbackDialogFeature {
  /** Over whatever the window shows. False while a message is being sent. */
  open(options: FeedbackOptions): Promise<boolean>;
  close(): void;
  isOpen(): boolean;
  /** A task's summary for support, without secrets. */
  taskFeedbackContext(task: FeedbackTask): string;
  /** The summary of any task of the history for support, without secrets. */
  selectedTaskFeedbackContext(selection: {
    readonly taskId: string;
    readonly currentTaskId: string | null;
    readonly currentContext: () => string;
  }): Promise<string>;
}
