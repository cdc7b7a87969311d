import { isFilledText, isIntegerWithin, isOneOf, matches, membersOf } from '../checks.ts';
import { anything, oneOf, optional, record, type Shape } from '../shapes.ts';
import {
  WRITING_LENGTHS,
  WRITING_PERSPECTIVES,
  WRITING_REWRITE_ACTIONS,
  WRITING_STYLED_ACTIONS,
  WRITING_TONES,
  WRITING_TRANSLATE_LANGUAGES,
  type WritingRewriteAction,
} from './rewrite-vocabulary.ts';

export const WRITING_REWRITE_MAX_INPUT_CHARS = 4000;
export const WRITING_REWRITE_MAX_INSTRUCTION_CHARS = 200;

/** One text to rewrite, or to add to. */
export interface WritingRewriteFacts {
  action: WritingRewriteAction;
  text: string;
  locale?: string;
  language?: (typeof WRITING_TRANSLATE_LANGUAGES)[number];
  perspective?: (typeof WRITING_PERSPECTIVES)[number];
  tone?: (typeof WRITING_TONES)[number];
  length?: (typeof WRITING_LENGTHS)[number];
  instruction?: string;
  /** The most characters that there is a place for. */
  room?: number;
}

export function validWritingRewriteFacts(value: unknown): value is WritingRewriteFacts {
  const { action } = membersOf(value);
  if (!isOneOf(action, WRITING_REWRITE_ACTIONS)) return false;
  const styled = isOneOf<string, string>(action, WRITING_STYLED_ACTIONS);
  return record({
    action: anything,
    text: validWritingRewriteText,
    locale: optional(isLocale),
    language: action === 'translate' ? oneOf(...WRITING_TRANSLATE_LANGUAGES) : absent,
    perspective: action === 'change_perspective' ? oneOf(...WRITING_PERSPECTIVES) : absent,
    tone: styled ? optional(oneOf(...WRITING_TONES)) : absent,
    length: styled ? optional(oneOf(...WRITING_LENGTHS)) : absent,
    instruction: INSTRUCTIONS[action] ?? absent,
    room: optional((room: unknown) => isIntegerWithin(room, 1, Number.MAX_SAFE_INTEGER)),
  })(value);
}

export function validWritingRewriteText(value: unknown): value is string {
  return isFilledText(value, WRITING_REWRITE_MAX_INPUT_CHARS) && !hasForbiddenCharacters(value);
}

export function validWritingInstruction(value: unknown): value is string {
  return isFilledText(value, WRITING_REWRITE_MAX_INSTRUCTION_CHARS) && !hasForbiddenCharacters(value);
}

/** Controls other than tabs and line breaks, line separators, and marks that turn the direction of writing. */
export function hasForbiddenCharacters(text: string): boolean {
  return /[^\P{Cc}\t\n\r]|[\u2028-\u202e\u2066-\u2069]/u.test(text);
}

const absent: Shape = (value) => value === undefined;

const INSTRUCTIONS: Readonly<Partial<Record<WritingRewriteAction, Shape>>> = {
  custom: validWritingInstruction,
  continue: optional(validWritingInstruction),
};

function isLocale(value: unknown): boolean {
  return matches(value, /^[a-z]{2,3}(?:-[a-z0-9]{2,8}){0,3}$/i) && value.length <= 35;
}
