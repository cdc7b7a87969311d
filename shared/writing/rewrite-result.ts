// Judges what the model made of a text. An answer that doesn't pass is refused, never repaired.
import type { AIReply } from '../ai/replies/replies.ts';
import { isOneOf, matches, membersOf, type Unread } from '../checks.ts';
import { keepsSecrets } from '../secrets/hide-secrets.ts';
import {
  hasForbiddenCharacters,
  validWritingRewriteText,
  WRITING_REWRITE_MAX_INSTRUCTION_CHARS,
  type WritingRewriteFacts,
} from './rewrite-facts.ts';
import {
  WRITING_INSERT_ACTIONS,
  WRITING_REWRITE_ACTIONS,
  WRITING_STYLED_ACTIONS,
  type WritingRewriteAction,
} from './rewrite-vocabulary.ts';

export const WRITING_REWRITE_OPERATION = 'rewriteWritingWithAI';
export const WRITING_REWRITE_MAX_OUTPUT_CHARS = 8000;
export const WRITING_REWRITE_MAX_SUBJECT_CHARS = 200;

export type WritingRewriteCheck =
  | {
      readonly ok: true;
      readonly mode: 'replace' | 'insert';
      readonly text: string;
      readonly unchanged: boolean;
      /** Of a drafted e-mail. */
      readonly subject?: string;
    }
  | { readonly ok: false; readonly reason: WritingRewriteFault };

export type WritingRewriteFault =
  | 'invalid_request'
  | 'invalid_shape'
  | 'empty'
  | 'too_long'
  | 'forbidden_characters'
  | 'introduced'
  | 'secret_changed'
  | 'not_shorter'
  | 'not_longer'
  | 'out_of_proportion';

/** How long a result may be, measured by the length of the text it replaces. */
interface Bounds {
  readonly growth: number;
  readonly slack: number;
  /** The smallest part of it that may be left. */
  readonly share: number;
}

const DEFAULT_BOUNDS: Bounds = { growth: 2, slack: 100, share: 0.25 };
const LONG_BOUNDS: Bounds = { growth: 4, slack: 200, share: 0.25 };
const FREE_BOUNDS: Bounds = { growth: 4, slack: 200, share: 0.1 };

const BOUNDS: Readonly<Partial<Record<WritingRewriteAction, Bounds>>> = {
  expand: LONG_BOUNDS,
  elaborate: LONG_BOUNDS,
  format_email: LONG_BOUNDS,
  format_steps: LONG_BOUNDS,
  format_message: LONG_BOUNDS,
  format_table: LONG_BOUNDS,
  format_headings: LONG_BOUNDS,
  format_paragraph: LONG_BOUNDS,
  translate: FREE_BOUNDS,
  custom: FREE_BOUNDS,
};

const SHRINKING: readonly WritingRewriteAction[] = [
  'shorten',
  'summarize',
  'remove_filler',
  'remove_repetition',
  'remove_redundancy',
];
const GROWING: readonly WritingRewriteAction[] = ['expand', 'elaborate'];
/** Actions that may leave something out. What they do is for them to say, or for the person. */
const LEAVING_OUT: readonly WritingRewriteAction[] = ['summarize', 'custom'];
/** The actions that change nothing but mistakes. */
export const CORRECTING: readonly WritingRewriteAction[] = ['fix_grammar', 'spelling', 'punctuation'];

export function isInsertAction(action: unknown): boolean {
  return isOneOf(action, WRITING_INSERT_ACTIONS);
}

/**
 * Whether a text only asks for an e-mail. Then it is no draft of one, and its length says nothing of the
 * result's.
 */
export function isEmailFromWish(action: WritingRewriteAction, source: string): boolean {
  return action === 'format_email' && source.trim().length <= WRITING_REWRITE_MAX_INSTRUCTION_CHARS;
}

/** Holds the operation's answer against the text and the action that were sent. */
export function checkWritingRewriteResult(
  source: unknown,
  action: unknown,
  answer: unknown,
  options: Pick<WritingRewriteFacts, 'length'> = {},
): WritingRewriteCheck {
  if (!validWritingRewriteText(source) || !isOneOf(action, WRITING_REWRITE_ACTIONS)) {
    return fault('invalid_request');
  }
  const {
    text: written,
    subject: offered,
    ...others
  } = membersOf(answer as Unread<AIReply<'rewriteWritingWithAI'>['data']>);
  const hasSubject = offered !== undefined && offered !== null && offered !== '';
  if (typeof written !== 'string' || Object.keys(others).length > 0) return fault('invalid_shape');
  if (hasSubject && (action !== 'format_email' || typeof offered !== 'string')) return fault('invalid_shape');

  const text = written.trim();
  if (!text) return fault('empty');
  if (text.length > WRITING_REWRITE_MAX_OUTPUT_CHARS) return fault('too_long');
  if (hasForbiddenCharacters(text)) return fault('forbidden_characters');
  if (isInsertAction(action)) return { ok: true, mode: 'insert', text, unchanged: false };
  if (CORRECTING.includes(action) && isIntroduced(text, source)) return fault('introduced');
  if (!LEAVING_OUT.includes(action) && !isEmailFromWish(action, source) && !keepsSecrets(source, text)) {
    return fault('secret_changed');
  }

  const misfit = isEmailFromWish(action, source)
    ? undefined
    : misfitOf(text.length, source, action, options.length);
  if (misfit) return fault(misfit);

  // Whoever replaces a selection keeps the spacing around it.
  const [leading = ''] = /^\s*/.exec(source) ?? [];
  const [trailing = ''] = /\s*$/.exec(source) ?? [];
  const result = `${leading}${text}${trailing}`;
  const subject = usableSubject(offered);
  return {
    ok: true,
    mode: 'replace',
    text: result,
    unchanged: result === source,
    ...(subject && { subject }),
  };
}

/** Whether a correction begins with a line of the model's own, such as "Here is the corrected text:". */
function isIntroduced(text: string, source: string): boolean {
  const linesOf = (all: string) => all.split('\n').filter((line) => line.trim());
  const wordsOf = (all: string) => all.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const [first = '', ...others] = linesOf(text);
  if (others.length < linesOf(source).length || !/[:：][\s*_]*$/.test(first)) return false;
  const words = wordsOf(first);
  const opening = wordsOf(source).slice(0, words.length + 2);
  return words.filter((word) => !opening.includes(word)).length > words.length / 2;
}

function misfitOf(
  length: number,
  ...request: Parameters<typeof writingRewriteLimits>
): WritingRewriteFault | undefined {
  const { least, most, shrinks, grows } = writingRewriteLimits(...request);
  if (length > most) return shrinks ? 'not_shorter' : 'out_of_proportion';
  if (length < least) return grows ? 'not_longer' : 'out_of_proportion';
  return undefined;
}

/** How many characters the result of a replacement may have, without the white space around it. */
export function writingRewriteLimits(
  source: string,
  action: WritingRewriteAction,
  length?: WritingRewriteFacts['length'],
) {
  const before = source.trim().length;
  const wanted = isOneOf<string, string>(action, WRITING_STYLED_ACTIONS) ? length : undefined;
  const shrinks = SHRINKING.includes(action) || (action === 'improve' && wanted === 'short');
  const grows = GROWING.includes(action);
  const { growth, slack, share } = wanted === 'long' ? LONG_BOUNDS : (BOUNDS[action] ?? DEFAULT_BOUNDS);
  // Whoever asks for one sentence wants no tenth of a long text.
  const isSmall = shrinks || wanted === 'short' || (action === 'custom' && wanted !== 'long');
  return {
    least: grows ? before : isSmall ? 1 : before * share,
    most: shrinks ? before : Math.min(before * growth + slack, WRITING_REWRITE_MAX_OUTPUT_CHARS),
    shrinks,
    grows,
  };
}

/**
 * The subject that a model offers. One that cannot be used is dropped: the body is worth having without it.
 */
function usableSubject(offered: unknown): string | undefined {
  const subject = typeof offered === 'string' ? offered.trim() : '';
  const isUsable =
    subject !== '' &&
    subject.length <= WRITING_REWRITE_MAX_SUBJECT_CHARS &&
    !hasForbiddenCharacters(subject) &&
    !matches(subject, /[\r\n]/);
  return isUsable ? subject : undefined;
}

function fault(reason: WritingRewriteFault): WritingRewriteCheck {
  return { ok: false, reason };
}

/** What goes behind a text that is added to, with the separator. Prose goes on; everything else is a new paragraph. */
export function composeWritingInsertion(
  action: WritingRewriteAction,
  source: string,
  addition: string,
): string {
  if (action === 'continue') return /\s$/.test(source) ? addition : ` ${addition}`;
  const [breaks = ''] = /\n{0,2}$/.exec(source) ?? [];
  return `${'\n'.repeat(2 - breaks.length)}${addition}`;
}
