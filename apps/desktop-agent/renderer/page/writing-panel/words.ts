// Everything that the panel says.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { ClipboardNote, EditorAnswers, EditorReason, ScopeMode } from '#shared/writing/editor.ts';
import type { DictationRefusal, WritingRunResult, WritingScopeSummary } from '#shared/writing/panel.ts';

export type PanelMode = 'rewrite' | 'ai_write' | 'draft_email';

/** One of the UI's own composers, a document that only the host can reach, or a field of a website. */
export type EditorKind = 'composer' | 'document' | 'page';

export const editorOf = (summary: WritingScopeSummary | undefined): EditorKind => summary?.limits ?? 'page';

interface ModeWords {
  readonly action: string;
  readonly done: string;
  readonly placeholder: string;
  /** Under the title. */
  readonly help?: string;
  /** For a mode that cannot do without an instruction. */
  readonly prompt?: string;
}

const MODES: Readonly<Record<PanelMode, ModeWords>> = {
  rewrite: {
    action: 'Rewrite',
    done: 'Rewrite applied',
    placeholder: 'Optional: tell us what to change…',
  },
  ai_write: {
    action: 'Write',
    done: 'Text written',
    placeholder: 'What do you want to write? e.g., a message, post, summary...',
    help: 'Describe what to write. New text is added to the editor.',
    prompt: 'Describe what to write in the box below.',
  },
  draft_email: {
    action: 'Write email',
    done: 'Email drafted',
    placeholder: 'e.g., Write a leave request to my manager...',
    help: 'Describe an email to insert. Your existing text stays in place.',
    prompt: 'Describe the email to write in the box below.',
  },
};

const COMPOSER_REWRITE: ModeWords = {
  action: 'Improve Question',
  done: 'Question improved',
  placeholder: 'e.g., Make it clearer and more specific...',
};

export const FIX_MISTAKES = Object.freeze({ action: 'Fix mistakes', done: 'Mistakes corrected' });

export function modeWords(mode: PanelMode, editor: EditorKind): ModeWords {
  return mode === 'rewrite' && editor === 'composer' ? COMPOSER_REWRITE : MODES[mode];
}

export function scopeLabel(mode: ScopeMode, editor: EditorKind): string {
  if (mode === 'selection') return 'Selected text';
  if (mode === 'paragraph') return editor === 'document' ? 'Around your cursor' : 'Current paragraph';
  return editor === 'composer' ? 'Whole prompt' : 'Entire draft';
}

export const DESTINATIONS: Readonly<Record<ScopeMode, string>> = Object.freeze({
  selection: 'After selected text',
  paragraph: 'After current paragraph',
  draft: 'End of draft',
});

/** Names a scope within a sentence. */
export function scopeWord(mode: string | undefined, editor: EditorKind): string {
  if (mode === 'selection') return 'selection';
  if (mode === 'paragraph') return editor === 'document' ? 'text' : 'paragraph';
  return editor === 'composer' ? 'prompt' : 'draft';
}

export const DOCUMENT_NOTE =
  'Google Docs: your selection; with none, the whole document if it has 4,000 characters or fewer, otherwise about a page of text around your cursor. Plain text only, so links and some formatting in the replaced text are lost.';

export const QUOTE_NOTE = 'Text below the quotation is left out. To change it, select it.';

export function countedWords(count: number): string {
  return `${count.toLocaleString()} ${count === 1 ? 'word' : 'words'}`;
}

export interface DoneResult {
  readonly title: string;
  readonly insert: boolean;
  readonly mode: ScopeMode;
  readonly words: number | null;
  readonly formatsLost?: true | undefined;
  readonly clipboard?: ClipboardNote | undefined;
}

/** What was changed, for the card that says it is done. */
export function doneDetail(result: DoneResult, editor: EditorKind): string {
  const { insert, mode, words, formatsLost, clipboard } = result;
  const scope = scopeWord(mode, editor);
  const places = {
    selection: 'after your selection',
    paragraph: 'after your paragraph',
    draft: 'to your draft',
  };
  const changed =
    words === null
      ? `Your ${scope} was updated.`
      : words === 0
        ? `Your ${scope} was reformatted.`
        : `${countedWords(words)} changed in your ${scope}.`;
  const detail = insert ? `${countedWords(words ?? 0)} added ${places[mode]}.` : changed;
  const lost = formatsLost && 'Some links or formatting there were lost or moved. Undo brings them back.';
  return [detail, lost, clipboardWords(clipboard)].filter(Boolean).join(' ');
}

function clipboardWords(note: ClipboardNote | undefined): string {
  if (note === 'not_restored') return "Your clipboard couldn't be restored.";
  if (note === 'partial')
    return 'Your clipboard was put back as text, so extra formatting from the app you copied it in was lost.';
  return '';
}

export const ERROR_TITLE = "Couldn't finish";
const UNAVAILABLE = 'AI Write is unavailable right now.';
export const TOO_LONG_INSTRUCTION = 'Shorten your instructions to 200 characters. Your words have been kept.';

/** What an editor may say against a request. */
const REASONS: Readonly<Record<string, string>> = {
  empty: 'Write or select some text first.',
  protected_signature: 'Your selection includes an email signature. Select only the message above it.',
  locked:
    "This text has hidden, non-text or locked content (such as a mention or an image) that can't be rewritten safely. Select a smaller part that avoids it, or choose Current paragraph in Options, under Apply to.",
  unsupported:
    "This selection can't be used here. Choose Entire draft or Current paragraph in Options, under Apply to.",
  partly_drawn:
    'This editor gives AI Write only the lines near those on the screen, so a longer text would be changed in part. Select the lines to change while you can see them all, or choose Current paragraph in Options, under Apply to.',
  too_long: 'That is more than 4,000 characters. Choose a shorter part in Options, under Apply to.',
  no_room:
    'This field takes only so many characters, and the new text would be longer. Nothing was changed. Ask for less, or make room first.',
  position: 'Click inside the paragraph you want, then try again.',
  gone: 'The text box is no longer available.',
  private: "AI Write isn't used in private tasks.",
  stale: 'The text changed while AI Write was working. Try again.',
  unsafe: "This change can't be applied safely here. Nothing was changed.",
  in_list:
    'This editor would put a line into a list, or take it out of one, where that is wrong. Nothing was changed. Change that line yourself, or select only the text to change.',
  left_over:
    "Only part of the change went in, and the editor didn't take it back. Check your text, and use Undo in the editor if it isn't right.",
  no_selection: 'Select the text you want to change first. If you did, Google Docs may not allow copying it.',
  no_paragraph:
    'Click inside the paragraph you want, or select some text, then try again. If you did, Google Docs may not allow copying it.',
  replace_only:
    "In Google Docs, AI Write rewrites your selection or the whole document, or writes new text from your request. It can't continue or extend the text that is there yet. Type what to write and use Draft Email or AI Write.",
  clipboard_unsupported:
    "Your clipboard holds something AI Write can't put back exactly (such as a file). Paste or clear it, then try again.",
  export_unavailable: "Couldn't read the document just now. Try again in a moment.",
  clipboard_changed:
    'Something else was copied while AI Write was reading your document, so nothing was used. Try again.',
  no_focus: 'Click back in the document, then try again.',
  selection_unclear:
    "Couldn't tell whether something is selected in the document (Google Docs may not allow copying), so nothing was written. Click where the text should go, then try again.",
  whitespace_only: 'The only difference is spacing, so nothing was changed.',
  not_applied:
    "The document didn't change. It may be in Suggesting or Viewing mode, or you may not be able to edit it. Nothing was undone.",
  reverted: "The change didn't go in, so Google Docs was returned to how it was. Try again.",
  removed:
    "Your selection was removed and the replacement didn't go in. Use Undo in Google Docs (Cmd or Ctrl+Z) to bring it back.",
  unverified:
    "Couldn't confirm the change in the document. Check it, and use Undo in Google Docs if it isn't right.",
} satisfies Record<EditorReason, string>;

/** What has a sentence of its own, whatever the reason. */
type Problem =
  | Exclude<WritingRunResult['status'], 'done' | 'same' | 'refused' | 'error' | 'quota' | 'unavailable'>
  | 'secret_material';

const PROBLEMS: Readonly<Record<string, string>> = {
  secret_material:
    "This text holds what looks like a card number, key or password. AI Write doesn't send those. Select a part without it.",
  denied: "AI Write isn't available in this field.",
  setup_required: 'Turn on AI Write in Preferences, under Agents, in Grammar & AI Writing.',
  sign_in_required: 'Sign in to use AI Write.',
  busy: 'Another rewrite is still running.',
  invalid_response: "The AI's answer couldn't be used safely, so nothing was changed. Try again.",
  stale: 'Your settings or the page changed. Try again.',
  invalid_request: "That text can't be rewritten.",
} satisfies Record<Problem, string>;

/** Why nothing came of a request. */
export function problemFor(result: WritingRunResult | undefined): string {
  if (result?.status === 'refused' || result?.status === 'error') {
    const reason = Object.hasOwn(REASONS, result.reason) ? REASONS[result.reason] : UNAVAILABLE;
    return [reason, clipboardWords(result.clipboard)].filter(Boolean).join(' ');
  }
  if (result?.status === 'quota') {
    if (result.scope === 'daily') return "You've reached today's AI Write limit.";
    const wait = Number(result.retryAfterSeconds);
    const later = wait > 0 ? `in ${Math.min(Math.ceil(wait), 3600)} seconds` : 'in a moment';
    return `AI Write is being used too quickly. Try again ${later}.`;
  }
  const isSecret = result?.status === 'denied' && result.reason === 'secret_material';
  return (result && PROBLEMS[isSecret ? result.reason : result.status]) ?? UNAVAILABLE;
}

export function undoneDetail({ isRewritten, formatsLost }: EditorAnswers['undo']): string {
  if (formatsLost)
    return "Your words are back, but some of their formatting isn't. Undo in the editor may bring it back.";
  return isRewritten ? 'Your text is as it was before the last change.' : 'Your original text is back.';
}

export function undoProblem(reason: string | undefined): string {
  return reason === 'changed'
    ? 'Your text changed since. Use Undo in the editor instead.'
    : "Couldn't undo here. Use Undo in the editor instead.";
}

/** Why nothing could be dictated, also as the page itself finds out. */
export type VoiceProblem = DictationRefusal | 'mic_denied' | 'no_speech' | 'recorder_failed';

const VOICE_PROBLEMS: { readonly [Problem in VoiceProblem]?: string } = {
  no_speech: "Couldn't hear anything. Check your microphone, then try again.",
  too_long: 'That recording is too long. Try a shorter instruction.',
  mic_denied: `Allow microphone access for ${BRAND_NAME} in your system settings, then try again.`,
  quota: "Voice input isn't available on your plan right now.",
  sign_in_required: 'Sign in to use voice input.',
  busy: 'Another request is still running.',
  recorder_failed: "Couldn't start recording. Try again.",
};

export function voiceProblem(reason: VoiceProblem | undefined): string {
  return (reason && VOICE_PROBLEMS[reason]) || 'Voice input is unavailable right now.';
}
