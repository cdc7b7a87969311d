import type { AIReply } from '../ai/replies/replies.ts';
import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type {
  EditorCommandMessage,
  EditorReply,
  EditorReport,
  EditorState,
  OpenComposerRequest,
  OpenEditorAnswer,
} from './editor.ts';
import type { WritingRewriteFacts } from './rewrite-facts.ts';

export interface WritingContract extends AreaContract {
  methods: {
    getWritingAgent(): WritingSettingsView;
    updateWritingAgent(patch: WritingSettingsPatch): WritingSettingsView;
    setWritingSite(change: WritingSiteChange): WritingSettingsView;
    /** For the UI's own composers, which answer the panel's commands themselves. */
    openWritingComposer(request: OpenComposerRequest): OpenEditorAnswer;
    reportWritingComposer(report: EditorReport): Done;
    replyWritingComposer(reply: EditorReply): Done;
  };
  events: {
    writingComposerCommand: EditorCommandMessage;
    writingComposerState: EditorState;
  };
  routes: {
    'POST /api/writing/rewrite': {
      body: WritingRewriteFacts;
      result: { readonly ok: true; readonly result: RewriteReply };
    };
  };
}

/** Why a text was not rewritten. Nothing of the text or of the service's words gets into it. */
export type WritingFailure =
  | { readonly kind: 'unauthorized' | 'unavailable' }
  | {
      readonly kind: 'quota';
      readonly scope: 'daily' | 'burst' | 'service';
      readonly retryAfterSeconds?: number;
    };

/** The operation's answer, which nobody has checked, or why there is none. */
export type RewriteReply =
  AIReply<'rewriteWritingWithAI'> | { readonly ok: false; readonly failure: WritingFailure };

export const WRITING_LANGUAGE_VARIANTS = Object.freeze(['en-US', 'en-GB', 'en-IN'] as const);
export type WritingLanguageVariant = (typeof WRITING_LANGUAGE_VARIANTS)[number];

export const WRITING_SITE_SCOPES = Object.freeze(['all', 'selected'] as const);
export type WritingSiteScope = (typeof WRITING_SITE_SCOPES)[number];

/** What the settings page knows of the writing assistant. */
export interface WritingSettingsView {
  readonly enabled: boolean;
  readonly aiWriteEnabled: boolean;
  readonly languageVariant: WritingLanguageVariant;
  readonly checkInPrivateBrowsing: boolean;
  readonly siteScope: WritingSiteScope;
  readonly excludedSites: readonly string[];
  readonly selectedSites: readonly string[];
  /** Nothing can switch it off. */
  readonly sensitiveFieldProtection: 'always_on';
}

/** `enabled` sets `aiWriteEnabled`, too. */
export type WritingSettingsPatch = Partial<
  Pick<
    WritingSettingsView,
    'enabled' | 'aiWriteEnabled' | 'languageVariant' | 'checkInPrivateBrowsing' | 'siteScope'
  >
>;

export interface WritingSiteChange {
  readonly list: 'excluded' | 'selected';
  /** As the person typed it. */
  readonly site: string;
  readonly present: boolean;
}
