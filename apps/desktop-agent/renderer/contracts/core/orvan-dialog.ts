export interface DialogField {
  /** Key of the answer. */
  readonly name: string;
  readonly label?: string;
  readonly type?: string;
  readonly placeholder?: string;
  readonly required?: boolean;
  readonly multiline?: boolean;
  readonly rows?: number;
  readonly value?: string;
  /** Its value is never kept in a saved copy. */
  readonly sensitive?: boolean;
}

export interface DialogChoice {
  readonly value: string;
  readonly label?: string;
  readonly description?: string;
  readonly badge?: string;
  readonly badgeAriaLabel?: string;
  readonly color?: string;
}

export interface DangerOption {
  readonly value: string;
  readonly label?: string;
  readonly note?: string;
  readonly select?: {
    readonly label?: string;
    readonly defaultValue?: string;
    readonly choices?: readonly { readonly value: string; readonly label?: string }[];
  };
}

/** A second action that destroys something; it is confirmed on a card of its own. */
export interface DangerAction {
  readonly label: string;
  readonly confirmTitle?: string;
  readonly confirmDetail?: string;
  readonly confirmLabel?: string;
  readonly confirmOptions?: {
    readonly label?: string;
    readonly defaultValue?: string;
    readonly options?: readonly DangerOption[];
  };
}

/** Where a suggestion comes from; the last two ask an assistant about the typed text. */
export type WebsiteSource =
  | 'open tab'
  | 'history'
  | 'saved app'
  | 'app'
  | 'bookmark'
  | 'imported history'
  | 'direct'
  | 'search'
  | 'orvanta'
  | 'chatgpt';

/** A website offered under an input; the address suggestions give more than is read here. */
export interface WebsiteSuggestion {
  readonly url: string;
  readonly title?: string;
  readonly detail?: string;
  readonly source?: WebsiteSource;
  readonly sourceLabel?: string;
  readonly faviconUrl?: string;
  /** The page surely is where the typed text leads. */
  readonly highConfidenceNavigation?: boolean;
}

export interface DialogOptions {
  /** Somebody has written in it before and comes back. */
  readonly isBegun?: boolean;
  /** Drawn within a conversation instead of over the window. */
  readonly inline?: boolean;
  readonly visible?: boolean;
  readonly eyebrow?: string;
  readonly title?: string;
  readonly detail?: string;
  readonly detailLink?: { readonly href: string; readonly label: string } | null;
  readonly cancelLabel?: string;
  readonly confirmLabel?: string;
  /** What the person was just writing, on a page or in the dialog before, must not confirm it. */
  readonly comesUnasked?: boolean;
  readonly tone?: 'danger' | (string & {});
  readonly variant?: 'folder' | 'connection' | 'account-access' | 'review' | 'mcp-servers' | '';
  readonly compactForm?: boolean;
  readonly chatInput?: boolean;

  readonly supportingPoints?: readonly string[];
  readonly reviewSteps?: readonly string[];
  readonly reviewMetadata?: readonly { readonly label: string; readonly value: unknown }[];
  readonly reviewSections?: readonly {
    readonly label: string;
    readonly content: string | readonly string[];
  }[];
  readonly reviewLabel?: string;
  readonly reviewNotice?: string;

  /** A single input exists only with a label, and only without fields. */
  readonly inputLabel?: string;
  readonly inputValue?: string;
  readonly inputPlaceholder?: string;
  readonly inputType?: string;
  readonly inputAccept?: string;
  readonly inputRequired?: boolean;
  /** Turns the single input into one for a website. */
  readonly inputSuggestionProvider?: (query: string) => Promise<readonly WebsiteSuggestion[]>;
  readonly inputFields?: readonly DialogField[];

  readonly colorLabel?: string;
  readonly colorValue?: string;
  readonly colorCodeVisible?: boolean;

  readonly choices?: readonly DialogChoice[];
  readonly selectedChoices?: readonly unknown[];
  readonly singleChoice?: boolean;
  /** Each choice is a button that answers at once. */
  readonly choiceButtons?: boolean;
  readonly choiceDescriptions?: boolean;
  readonly choiceSwatches?: boolean;
  readonly choicesLabel?: string;
  readonly choicesRequired?: boolean;

  readonly copyText?: string;
  readonly copyLabel?: string;
  readonly optionLabel?: string;
  readonly optionChecked?: boolean;
  readonly dangerAction?: DangerAction | null;

  readonly onConfirm?: (result: DialogResult) => void;
  readonly onCancel?: () => void;
  readonly onDraftChange?: (draft: DialogDraft) => void;
}

export interface DialogResult {
  readonly confirmed: boolean;
  /** The single input's text as it was typed. */
  readonly value: string;
  readonly values: Readonly<Record<string, string>>;
  readonly choices?: readonly string[];
  readonly file?: File;
  readonly optionChecked?: boolean;
  readonly color?: string;
  readonly originRect?: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'> | null;
  readonly dangerConfirmed?: boolean;
  readonly dangerChoice?: string;
  readonly dangerSelect?: string;
}

/** An answer that is not given yet, to be kept for later. */
export interface DialogDraft {
  readonly inputValue: string;
  readonly values: Readonly<Record<string, string>>;
  readonly selectedChoices: readonly string[];
  readonly optionChecked: boolean;
  readonly colorValue: string;
}

/** The page that a question belongs to. */
export interface DialogOwner {
  readonly browserViewId?: string;
}

export interface OwnedDocument extends DialogOwner {
  readonly documentKind?: string;
}

/** Shows a question only while its user looks at the page it belongs to. */
export interface DialogOwnership {
  open(owner?: DialogOwner | null): void;
  close(): void;
  /** Looks again at what the window shows. */
  sync(): void;
  isVisible(): boolean;
}

export interface OrvanDialogFeature {
  /** Asks one question. With an owner it stays hidden until it is made visible. */
  open(options: DialogOptions & { readonly owner?: DialogOwner | null }): void;
  close(): void;
  setVisible(isVisible: boolean): void;
  isOpen(): boolean;
  createOwnership(sources: {
    readonly currentDocument: () => OwnedDocument;
    readonly onVisibility: (isVisible: boolean) => void;
  }): DialogOwnership;
}
