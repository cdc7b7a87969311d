// What the panel's page and the host say to each other.
import type { Done } from '../contracts/area-contract.ts';
import type { ClipboardNote, EditorAnswers, ScopeChoice, ScopeMode, ScopeSummary } from './editor.ts';
import type { WritingRewriteFacts } from './rewrite-facts.ts';

export const WRITING_PANEL_PAGE = '/writing-panel.html';

/** How high the card may get; it is as wide as this, or as its window. */
export const WRITING_PANEL_CARD_WIDTH = 440;
/** The room that the view leaves around the card for its shadow. */
export const WRITING_PANEL_SHADOW_PAD = 12;

/** The text that the buttons would act on. The page learns of it only this. */
export interface WritingScopeSummary extends ScopeSummary {
  /** Only for editors with limits of their own. */
  readonly paragraph?: boolean;
  readonly limits?: 'composer' | 'document';
}

/** `brief` describes a new text; without it the text of the scope is sent. */
export interface WritingRunSpec extends Omit<WritingRewriteFacts, 'text' | 'locale' | 'room'> {
  readonly choice: ScopeChoice;
  readonly brief?: string;
}

export type WritingRunResult =
  | {
      readonly status: 'done';
      readonly mode: ScopeMode;
      readonly insert: boolean;
      readonly words: number | null;
      readonly formatsLost?: true;
      readonly clipboard?: ClipboardNote;
    }
  /** Nothing needed to change. */
  | { readonly status: 'same'; readonly mode: ScopeMode }
  | { readonly status: 'refused' | 'error'; readonly reason: string; readonly clipboard?: ClipboardNote }
  | { readonly status: 'denied' | 'setup_required'; readonly reason: string }
  | RewriteFailure;

/** Why nothing came back, in the words that the panel has a sentence for. */
export type RewriteFailure =
  | {
      readonly status: 'quota';
      readonly scope: 'daily' | 'burst' | 'service';
      readonly retryAfterSeconds?: number;
    }
  | {
      readonly status:
        | 'invalid_request'
        | 'busy'
        | 'stale'
        | 'unavailable'
        | 'sign_in_required'
        | 'invalid_response';
    };

export type Refused<Reason = string> = { readonly ok: false; readonly reason?: Reason };

/** Why the host makes no instruction of what was said. */
export type DictationRefusal =
  | 'busy'
  | 'context_changed'
  | 'denied'
  | 'failed'
  | 'gone'
  | 'invalid'
  | 'no_user_action'
  | 'not_started'
  | 'quota'
  | 'sign_in_required'
  | 'too_long'
  | 'unavailable';

/** `audio` is base64 text. */
export interface PanelRecordingMessage {
  readonly id: string;
  readonly audio: string;
  readonly mimeType: string;
  readonly seconds: number;
}

/** What the panel's page calls on `orvanWritingPanel`. The host takes these from that page alone. */
export interface PanelOpening {
  /** The same each time that the panel opens for one field of a page. */
  readonly editorId: string;
}

export interface WritingPanelRequests {
  /** `launcher`: the small button over a document is to be shown. */
  ready():
    | ({ readonly ok: true; readonly open: true } & PanelOpening)
    | { readonly ok: true; readonly open: false; readonly launcher: boolean }
    | Refused;
  summary(request: {
    readonly choice: ScopeChoice;
  }): { readonly ok: true; readonly summary: WritingScopeSummary } | Refused;
  run(spec: WritingRunSpec): WritingRunResult;
  undo(): EditorAnswers['undo'] | Refused;
  dictateStart(): { readonly ok: true; readonly id: string } | Refused<DictationRefusal>;
  dictateFinish(
    recording: PanelRecordingMessage,
  ): { readonly ok: true; readonly text: string } | Refused<DictationRefusal>;
  dictateCancel(recording: { readonly id: string }): Done;
  resize(size: { readonly height: number }): Done;
  /** The work is over, and nobody types an instruction: what they type next is for their text. */
  returnKeyboard(): Done;
  close(): Done;
  launch(): Done;
}

/** What the host tells that page. */
export interface WritingPanelNotices {
  opened: PanelOpening;
  changed: undefined;
  closed: undefined;
  launcher: { readonly show: boolean };
}

type Request = keyof WritingPanelRequests;
type Notice = keyof WritingPanelNotices;

export type WritingPanelApi = {
  readonly [Name in Request]: (
    ...args: Parameters<WritingPanelRequests[Name]>
  ) => Promise<ReturnType<WritingPanelRequests[Name]>>;
} & {
  readonly [Name in Notice as `on${Capitalize<Name>}`]: (
    listener: (notice: WritingPanelNotices[Name]) => void,
  ) => () => void;
};

export const WRITING_PANEL_REQUESTS = Object.freeze({
  ready: 'orvan-writing-panel:ready',
  summary: 'orvan-writing-panel:summary',
  run: 'orvan-writing-panel:run',
  undo: 'orvan-writing-panel:undo',
  dictateStart: 'orvan-writing-panel:dictate-start',
  dictateFinish: 'orvan-writing-panel:dictate-finish',
  dictateCancel: 'orvan-writing-panel:dictate-cancel',
  resize: 'orvan-writing-panel:resize',
  returnKeyboard: 'orvan-writing-panel:return-keyboard',
  close: 'orvan-writing-panel:close',
  launch: 'orvan-writing-panel:launch',
} as const satisfies Record<Request, string>);

export const WRITING_PANEL_NOTICES = Object.freeze({
  opened: 'orvan-writing-panel:opened',
  changed: 'orvan-writing-panel:changed',
  closed: 'orvan-writing-panel:closed',
  launcher: 'orvan-writing-panel:launcher',
} as const satisfies Record<Notice, string>);
