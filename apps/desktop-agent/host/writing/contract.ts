// What the parts of the writing assistant promise each other in the host.
import type { JsonRecord } from '#shared/checks.ts';
import type {
  DictateRequest,
  EditorCommand,
  EditorState,
  WritingFieldMetadata,
} from '#shared/writing/editor.ts';
import type { Frame, PageView, Sender } from '#shell/types/index.ts';

/** Who asks, as the host knows it. `composer` is there only when the host itself made this for one of the UI's own. */
export interface WritingSender extends Pick<Sender, 'view' | 'frame'> {
  readonly composer?: { readonly private: boolean };
}

/** What the host's records say of a sender; nothing of it comes from the page. */
export interface WritingSenderFacts {
  readonly profileId: string;
  readonly incognito: boolean;
  readonly topUrl: string;
  /** Somebody is signing in there. */
  readonly protectedDocument: boolean;
  /** One of the UI's own composers. */
  readonly firstParty?: true;
}

/** Tells what is known of a sender; nothing for one that is neither a tab of the person's nor a window of ours. */
export type WritingSenderContext = (sender: WritingSender) => WritingSenderFacts | undefined;

/** The editor that a command is for. */
export interface EditorTarget {
  /** The tab's page, or the window's own for a composer. */
  readonly view: PageView;
  /** The frame that the field lives in; the main one when there is none. */
  readonly frame?: Frame | undefined;
  readonly editorId: string;
}

/** An editor that the panel is open for, as adapters see it. The record is the same for as long as it is open. */
export interface EditorSession extends EditorTarget {
  /** What `bind` gave for a document. */
  readonly binding?: string | undefined;
}

/**
 * The panel's only way to the text of an editor. Whatever it answers is data that the panel checks: `ok` true with
 * the members of `EditorAnswers`, or `ok` false with a `reason`. It never fails.
 */
export interface WritingEditorAdapter {
  readonly kind: 'page' | 'composer' | 'docs';
  /** Whether the current paragraph can be chosen. */
  readonly paragraph: boolean;
  /** Chooses the panel's notes on what this editor cannot do. */
  readonly limits: '' | 'composer' | 'document';
  /** Whether the editor itself tells that it moved, changed or went away. */
  readonly acceptsPageEvents: boolean;
  /** In place of the page's description of the field. */
  readonly field?: WritingFieldMetadata;
  /** `current` tells at any later moment whether the session is still the open one. */
  command(
    session: EditorSession,
    command: EditorCommand,
    context?: { readonly current: () => boolean },
  ): Promise<JsonRecord>;
  /** Takes an answer to a command, once, from whoever was asked. */
  reply(sender: Pick<Sender, 'view' | 'frame'>, reply: unknown): { readonly ok: boolean };
  /** Ends whatever waits for this view, but for a change of its text, which tells by itself how it ended. */
  release(viewId: number): void;
  /** Tells the editor's owner that the panel opened or closed for it. */
  announce(session: EditorTarget, open: EditorState['open']): void;
}

/** Edits documents that no script can read, from outside their page. */
export interface WritingDocumentAdapter extends WritingEditorAdapter {
  readonly field: WritingFieldMetadata;
  /** At once, and false while it cannot tell yet. */
  handles(view: PageView): boolean;
  matches(view: PageView): Promise<boolean>;
  /** Names the document that the tab shows now, so that no other one is edited. */
  bind(view: PageView): string | null;
}

/** Dictation into the fields of websites. */
export interface FieldToolsDictation {
  available(sender: WritingSender, field: WritingFieldMetadata): boolean;
  open(sender: WritingSender, request: DictateRequest): Promise<{ readonly ok: boolean }>;
  reply(sender: WritingSender, reply: unknown): { readonly ok: boolean };
}

/**
 * Knows whether the person has really used the keyboard or a pointer in a view, a moment ago. A script cannot bring
 * that about.
 */
export interface InputGate {
  recent(viewId: number): boolean;
  /** The same as `recent`, once: whatever is asked next needs another press. */
  consume(viewId: number): boolean;
  /** Notes a press that the view itself didn't get. */
  mark(viewId: number): void;
}

/**
 * The channels between the host and the script in websites. From the page come requests with one record: `check`
 * (`FieldCheckRequest`), `open` (`OpenEditorRequest`), `dictate` (`DictateRequest`), `report` (`EditorReport`), and
 * `reply` and `dictationReply` (`EditorReply`). The host sends `command` (`EditorCommandMessage`), `state`
 * (`EditorState`), `dictationCommand` (`DictationCommandMessage`) and, without a value, `settingsChanged`.
 */
export const WRITING_PAGE_CHANNELS = Object.freeze({
  check: 'orvan-writing-page:check',
  open: 'orvan-writing-page:open',
  dictate: 'orvan-writing-page:dictate',
  report: 'orvan-writing-page:report',
  reply: 'orvan-writing-page:reply',
  dictationReply: 'orvan-writing-page:dictation-reply',
  command: 'orvan-writing-page:command',
  state: 'orvan-writing-page:state',
  dictationCommand: 'orvan-writing-page:dictation-command',
  settingsChanged: 'orvan-writing-page:settings-changed',
} as const);

/** What other areas may ask of the writing assistant. */
export interface Writing {
  /** Whether this view may use the microphone now: the person speaks an instruction into the panel. */
  isDictating(view: PageView | undefined): boolean;
}
