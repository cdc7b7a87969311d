export type ApprovalValue = string | number | boolean;
export type ApprovalValues = Readonly<Record<string, ApprovalValue>>;

/** A detail of the proposed step that the user may change before approving it. */
export interface ApprovalField {
  readonly name: string;
  readonly label: string;
  /** "textarea", "checkbox", or any type of an input; a line of text without one. */
  readonly type?: string;
  readonly value?: ApprovalValue;
  readonly required?: boolean;
  readonly min?: string | number;
  readonly max?: string | number;
  readonly validate?: (value: ApprovalValue) => boolean;
  /** Shown when `validate` refuses the value. */
  readonly error?: string;
}

export interface InlineApprovalOptions {
  readonly title?: string;
  readonly detail?: string;
  readonly confirmLabel?: string;
  /** It was asked before, and the last message answers what the user has written since. */
  readonly isBelowAnswer?: boolean;
  /** "danger" for what cannot be taken back. */
  readonly tone?: string;
  /** What will happen, item by item. */
  readonly review?: readonly { readonly label?: string; readonly value?: unknown }[];
  readonly editFields?: readonly ApprovalField[];
  readonly onEdit?: (values: ApprovalValues) => void;
  /** What the form had changed when its card went with the application. */
  readonly draft?: ApprovalValues;
  /** What the open form changes so far. It goes with the card. */
  readonly onDraft?: (changed: ApprovalValues) => void;
  /** A second way forward, such as another account. */
  readonly alternateLabel?: string;
  readonly onAlternate?: () => void;
  /** Cancel was pressed. An approval also ends without an answer, when its task goes on to something else. */
  readonly onRefuse?: () => void;
  /** The user wrote something in the task instead. Gives whether it was an answer, and nothing more is to be done. */
  readonly onReply?: (text: string) => Promise<boolean>;
  /** The user is back at the task. What it asks may have been decided in another window. */
  readonly onShownAgain?: () => void;
}

export interface InlineApproval extends InlineApprovalOptions {
  /** The same whenever the question is shown again. */
  readonly id: string;
  readonly onConfirm: () => void;
  readonly onCancel: () => void;
}

/** The last question within a task's conversation, before something outside changes. */
export interface TaskInlineApprovalFeature {
  open(approval: InlineApproval): void;
  close(): void;
}
