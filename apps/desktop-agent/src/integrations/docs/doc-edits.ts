// Turns what a planner proposes for a document into edits that can be reviewed. An invalid plan never becomes a write.

import type { DocumentEditType, ReplyForms } from '#shared/ai/replies/forms.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import {
  isFilledText,
  isOneOf,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { collapseGoogleDocWhitespace } from '#shared/integrations/google-docs-url.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { googleDocHtmlFromMarkdown, googleDocPlainTextFromHtml, sanitizeGoogleDocHtml } from './doc-html.ts';

const EDIT_TYPES = [
  'replace_text',
  'append_text',
  'prepend_text',
  'replace_document',
] as const satisfies readonly DocumentEditType[];

const LONGEST_BESIDE = 80;
const LIST_MARK = /^[ \t]*(?:[•*-]|\d+\.)[ \t]+/gm;

type ProposedEdit = UnreadMembers<ReplyForms['planGoogleDocEdits']['data']['edits'][number]>;

export interface DocumentEdit {
  readonly edit_type: (typeof EDIT_TYPES)[number];
  readonly find_text: string | null;
  readonly replacement_text: string;
  readonly replacement_html: string | null;
  readonly replace_all: boolean;
  readonly description?: unknown;
  /** What stands beside the one place that is changed: the same words may stand elsewhere, too. */
  readonly before?: string;
  readonly after?: string;
}

export interface EditValidation {
  /** None when one was rejected. */
  readonly edits: readonly DocumentEdit[];
  readonly reason: string | null;
  readonly editIndex: number | null;
}

export interface EditPlan {
  readonly edits: readonly DocumentEdit[];
  /** The edits as they were written, in which a text still has its Markdown. */
  readonly written?: unknown;
  readonly summary?: string;
  readonly error?: string;
}

export function validateGoogleDocEdits(
  proposal: unknown,
  documentText = '',
  isRepair = false,
): EditValidation {
  const rejected = (reason: string, editIndex: number | null = null) => ({ edits: [], reason, editIndex });
  if (!Array.isArray(proposal)) return rejected('invalid_shape');
  if (proposal.length === 0) return rejected('empty_proposal');
  const edits: DocumentEdit[] = [];
  let text = documentText;
  for (const [index, proposed] of proposal.entries()) {
    const edit = reviewableEdit(membersOf(proposed), text, isRepair);
    if (typeof edit === 'string') return rejected(edit, index);
    edits.push(edit);
    // They are made one after another, and each finds what the earlier ones have left.
    text = textAfter(edit, text);
  }
  return { edits, reason: null, editIndex: null };
}

/** An edit that can be reviewed, or why it is none. */
function reviewableEdit(
  proposed: ProposedEdit,
  documentText: string,
  isRepair: boolean,
): DocumentEdit | string {
  const { edit_type, find_text, description } = proposed;
  if (!isOneOf(edit_type, EDIT_TYPES)) return 'unsupported_edit_type';
  const text = textOf(proposed.replacement_text);
  const edit = {
    edit_type,
    find_text: textOf(find_text) || null,
    replace_all: proposed.replace_all === true,
    description,
  };
  if (edit_type === 'replace_text') {
    if (!isFilledText(find_text)) return 'missing_find_text';
    if (!documentText.includes(find_text)) return 'find_text_not_found';
    if (text === find_text) return 'unchanged_edit';
    // The editor's fields for finding and replacing hold one line.
    if (/[\r\n]/.test(find_text + text)) return 'multiline_replacement';
    const found = { ...edit, replacement_text: text, replacement_html: null };
    if (edit.replace_all) return found;
    if (isAmbiguous(find_text, documentText, isRepair)) return 'ambiguous_find_text';
    return { ...found, ...besideFirst(find_text, documentText) };
  }
  const replacement_html =
    sanitizeGoogleDocHtml(proposed.replacement_html) || googleDocHtmlFromMarkdown(text);
  const replacement_text = googleDocPlainTextFromHtml(replacement_html);
  if (!replacement_text) return 'empty_replacement';
  if (edit_type === 'replace_document' && replacement_text === documentText) return 'unchanged_edit';
  return { ...edit, replacement_text, replacement_html };
}

/**
 * Whether a passage stands in several places. Only the first one is changed, and another may be meant. Once
 * asked for more of its line, a whole line is enough.
 */
function isAmbiguous(found: string, text: string, isRepair: boolean): boolean {
  const at = text.indexOf(found);
  if (!text.includes(found, at + found.length)) return false;
  const [start = ''] = text.slice(0, at).match(/.*$/) ?? [];
  const [end = ''] = text.slice(at + found.length).match(/^.*/) ?? [];
  return !isRepair || `${start.replace(LIST_MARK, '')}${end}`.trim() !== '';
}

function besideFirst(found: string, text: string): Pick<DocumentEdit, 'before' | 'after'> {
  const at = text.indexOf(found);
  const [before, after] = [text.slice(0, at), text.slice(at + found.length)];
  const isCut = (side: string) => side.length > LONGEST_BESIDE;
  const shown = (side: string) => side.replace(/\s*\n\s*/g, '\n').toWellFormed();
  return {
    before: shown(isCut(before) ? before.slice(-LONGEST_BESIDE).replace(/^\S*/, '…') : before),
    after: shown(isCut(after) ? after.slice(0, LONGEST_BESIDE).replace(/\S*$/, '…') : after),
  };
}

/** What a document holds once an edit is made. */
export function textAfter(
  { edit_type, find_text, replacement_text: added, replace_all }: DocumentEdit,
  text: string,
): string {
  if (edit_type === 'replace_text')
    return text[replace_all ? 'replaceAll' : 'replace'](textOf(find_text), () => added);
  return { append_text: `${text}\n${added}`, prepend_text: `${added}\n${text}`, replace_document: added }[
    edit_type
  ];
}

/**
 * Has the edits of a document planned so that they can be reviewed. A proposal that is rejected gets one repair. The
 * log is told why, and nothing of the document.
 */
export async function planReviewableGoogleDocEdits(
  documentText: string,
  requestPlan: (isRepair: boolean) => Promise<AIReply<'planGoogleDocEdits'>>,
): Promise<EditPlan> {
  for (let attempt = 1; ; attempt++) {
    const { ok, data, error } = await requestPlan(attempt > 1).catch(
      (failure): AIReply<'planGoogleDocEdits'> => {
        throwIfRequestCancelled();
        return { error: errorMessage(failure) };
      },
    );
    const { edits: proposal, summary } = membersOf(data);
    const { edits, reason, editIndex } = ok
      ? validateGoogleDocEdits(proposal, documentText, attempt > 1)
      : { edits: [], reason: 'planner_failed', editIndex: null };
    if (reason) {
      const sizes = {
        documentChars: documentText.length,
        proposedEditCount: Array.isArray(proposal) ? proposal.length : null,
      };
      runtimeLog.event({ event: 'google_doc_edit_plan_rejected', attempt, reason, editIndex, ...sizes });
    }
    if (!reason || !ok || attempt === 2)
      return { edits, written: proposal, summary: textOf(summary), error: textOf(error) };
  }
}

/** Inserts what an earlier step has finished, whole, without asking a model to write it again. */
export function googleDocSourceEdits(editType: unknown, source: unknown, description: unknown): EditPlan {
  const refuse = (error: string) => ({ edits: [], error });
  if (!isOneOf(editType, ['append_text', 'prepend_text']))
    return refuse('Unsupported source insertion operation.');
  const { document, media } = membersOf(source as Unread<WrittenSource>);
  const { html } = membersOf(document);
  if (!isFilledText(html) || /<img\b/i.test(html) || listOf(media).length > 0) {
    return refuse('The complete source is unavailable as supported formatted text. Nothing was changed.');
  }
  const { edits } = validateGoogleDocEdits([{ edit_type: editType, replacement_html: html, description }]);
  return edits.length > 0
    ? { edits }
    : refuse('The source contains no insertable text. Nothing was changed.');
}

/** The words of a text, without its lists' marks and the addresses behind its links, which an export writes its own way. */
export function googleDocComparableText(text: string): string {
  const unmarked = text.replace(LIST_MARK, '').replace(/\s+\((?:https?:\/\/|mailto:)\S*\)/gi, '');
  return collapseGoogleDocWhitespace(unmarked);
}
