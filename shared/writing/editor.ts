// What AI Write and the owner of a text field say to each other. The owner is the script in a website, the UI's own
// page for its composers, or the host itself for a document that only it can reach.

/** Where a field lies, in the pixels of its top page's viewport. */
export interface FieldRect {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** What a field is, and nothing of what it holds. A member that is missing says nothing against the field. */
export interface WritingFieldMetadata {
  readonly tag?: string;
  readonly type?: string;
  readonly autocomplete?: string;
  readonly inputMode?: string;
  readonly spellcheck?: boolean;
  readonly readOnly?: boolean;
  readonly disabled?: boolean;
  readonly visible?: boolean;
  readonly singleLine?: boolean;
  readonly searchField?: boolean;
  readonly hasCredentialSibling?: boolean;
  readonly masked?: boolean;
  readonly maxLength?: number;
}

export const SCOPE_CHOICES = Object.freeze(['auto', 'selection', 'paragraph', 'draft'] as const);
/** The text that the person wants to work on. */
export type ScopeChoice = (typeof SCOPE_CHOICES)[number];

export const SCOPE_MODES = Object.freeze(['selection', 'paragraph', 'draft'] as const);
/** The text that an editor really took. */
export type ScopeMode = (typeof SCOPE_MODES)[number];

/** `brief`: new text from the person's request. `insert`: added after the scope. `replace`: takes its place. */
export type CaptureKind = 'brief' | 'insert' | 'replace';

export type EditorCommand =
  | { readonly type: 'summary'; readonly choice: ScopeChoice }
  | { readonly type: 'capture'; readonly choice: ScopeChoice; readonly kind: CaptureKind }
  | { readonly type: 'apply'; readonly captureId: string; readonly text: string; readonly subject?: string }
  | { readonly type: 'undo' }
  | { readonly type: 'focus' };

/** A command as it travels. `editorId` names the editor that was open when the panel was asked for. */
export type EditorCommandMessage = EditorCommand & { readonly id: string; readonly editorId: string };

/** Why an editor did nothing, or not all, in up to 24 characters. The panel has a sentence for each. */
export type EditorReason =
  | 'empty'
  | 'protected_signature'
  | 'locked'
  | 'unsupported'
  | 'partly_drawn'
  | 'too_long'
  | 'no_room'
  | 'position'
  | 'gone'
  | 'private'
  | 'stale'
  | 'unsafe'
  | 'in_list'
  | 'left_over'
  | 'no_selection'
  | 'no_paragraph'
  | 'replace_only'
  | 'clipboard_unsupported'
  | 'export_unavailable'
  | 'clipboard_changed'
  | 'no_focus'
  | 'selection_unclear'
  | 'whitespace_only'
  | 'not_applied'
  | 'reverted'
  | 'removed'
  | 'unverified';

export interface EditorRefusal {
  readonly ok: false;
  /** The last five have no sentence of their own there. `undone`: by the person, while the text went in. */
  readonly reason?: EditorReason | 'changed' | 'failed' | 'invalid' | 'nothing' | 'undone';
  readonly clipboard?: ClipboardNote;
}

/** What became of the person's clipboard, for an editor that had to borrow it. */
export type ClipboardNote = 'not_restored' | 'partial';

/** What the panel's page may know of the text that its buttons would act on. */
export interface ScopeSummary {
  /** `unsupported`: a selection that cannot be used. `unplaced`: the caret is in no paragraph. */
  readonly mode: ScopeMode | 'unsupported' | 'unplaced';
  readonly words: number;
  readonly chars: number;
  readonly preview: string;
  readonly hasSelection: boolean;
  readonly hasDraft: boolean;
  readonly canUndo: boolean;
  /** Text of the person's below a quotation is left out. */
  readonly endsAtQuote?: true;
}

/** The answers to the commands, as an editor gives them. Whoever gets one from a page still has to check it. */
export interface EditorAnswers {
  summary: ScopeSummary & { readonly ok: true };
  capture: {
    readonly ok: true;
    readonly id: string;
    readonly mode: ScopeMode;
    readonly text: string;
    readonly field: WritingFieldMetadata;
    /** The most characters that the field takes for the answer, when it has a limit. */
    readonly room?: number;
    readonly clipboard?: ClipboardNote;
  };
  apply: {
    readonly ok: true;
    readonly mode: ScopeMode;
    readonly insert: boolean;
    /** How many were changed, or added; null when nobody counted. */
    readonly words: number | null;
    readonly subject?: 'placed' | 'kept' | 'in_body';
    /** The answer differed only in what the editor draws itself: the marks of a list, or blank lines. */
    readonly isUnchanged?: true;
    /** Plain text took the place of links, lists or other formats. */
    readonly formatsLost?: true;
    readonly clipboard?: ClipboardNote;
  };
  undo: {
    readonly ok: true;
    /** There were changes before this one, and the text that is back may hold them. */
    readonly isRewritten?: true;
    /** The words are back, but not all of their links, lists or other formats. */
    readonly formatsLost?: true;
    readonly clipboard?: ClipboardNote;
  };
  focus: { readonly ok: true };
}

export interface EditorReply {
  readonly id: string;
  readonly result: EditorAnswers[keyof EditorAnswers] | EditorRefusal;
}

/** The panel opened or closed for this editor. `open` comes again whenever its work is over. */
export interface EditorState {
  readonly open: boolean;
  readonly editorId: string;
}

/** `closed`: the field has gone, or is no longer the one written in. `changed` covers a move, too. */
export interface EditorReport {
  readonly editorId: string;
  readonly kind: 'geometry' | 'changed' | 'closed';
  readonly rect: FieldRect;
}

/** `toggle`: asked with the keyboard, which also closes the panel again. */
export interface OpenEditorRequest {
  readonly editorId: string;
  readonly field: WritingFieldMetadata;
  readonly rect: FieldRect;
  readonly toggle: boolean;
}

export interface OpenComposerRequest extends Omit<OpenEditorRequest, 'field'> {
  /** The composer's task is private. */
  readonly private: boolean;
}

export type OpenEditorAnswer =
  { readonly ok: true; readonly open: boolean } | { readonly ok: false; readonly reason?: string };

/** `focused`: the field has just got the keyboard. `selection`: some of its text was selected. */
export interface FieldCheckRequest {
  readonly field: WritingFieldMetadata;
  readonly focused?: boolean;
  readonly selection?: boolean;
}

export type FieldCheckAnswer =
  | {
      readonly allowed: true;
      readonly aiWrite: 'available' | 'setup_required' | 'unavailable';
      readonly dictation?: true;
    }
  | { readonly allowed: false; readonly reason: string; readonly category: string };

export interface DictateRequest {
  readonly editorId: string;
  readonly field: WritingFieldMetadata;
  readonly rect: FieldRect;
}

/** `prepare` pins the place where the text will go. */
export type DictationCommandMessage = { readonly id: string; readonly editorId: string } & (
  | { readonly type: 'prepare' }
  | { readonly type: 'insert'; readonly text: string }
);
