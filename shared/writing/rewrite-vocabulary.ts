/** The actions whose result takes the place of the chosen text. */
export const WRITING_REPLACE_ACTIONS = Object.freeze([
  'fix_grammar',
  'spelling',
  'punctuation',
  'clarity',
  'fluency',
  'vocabulary',
  'readability',
  'remove_filler',
  'remove_repetition',
  'natural',
  'active_voice',
  'passive_voice',
  'improve',
  'tone_professional',
  'tone_formal',
  'tone_casual',
  'tone_friendly',
  'tone_conversational',
  'tone_academic',
  'tone_confident',
  'tone_assertive',
  'tone_persuasive',
  'tone_empathetic',
  'tone_polite',
  'tone_humorous',
  'shorten',
  'expand',
  'summarize',
  'elaborate',
  'remove_redundancy',
  'format_bullets',
  'format_numbered',
  'format_paragraph',
  'format_steps',
  'format_email',
  'format_message',
  'format_table',
  'format_headings',
  'rephrase',
  'engaging',
  'change_perspective',
  'translate',
  'custom',
] as const);

/** The actions whose result is added after the chosen text. */
export const WRITING_INSERT_ACTIONS = Object.freeze([
  'continue',
  'explain',
  'examples',
  'add_arguments',
  'generate',
] as const);

export const WRITING_REWRITE_ACTIONS = Object.freeze([
  ...WRITING_REPLACE_ACTIONS,
  ...WRITING_INSERT_ACTIONS,
] as const);
export type WritingRewriteAction = (typeof WRITING_REWRITE_ACTIONS)[number];

/** The only actions that take a tone and a length. */
export const WRITING_STYLED_ACTIONS = Object.freeze([
  'improve',
  'format_email',
  'continue',
  'generate',
  'custom',
] as const);

export const WRITING_TRANSLATE_LANGUAGES = Object.freeze([
  'en',
  'es',
  'fr',
  'de',
  'pt',
  'it',
  'hi',
  'ja',
  'zh',
  'ar',
] as const);

export const WRITING_PERSPECTIVES = Object.freeze(['first', 'second', 'third'] as const);

export const WRITING_TONES = Object.freeze([
  'neutral',
  'professional',
  'polite',
  'casual',
  'friendly',
  'confident',
  'persuasive',
  'natural',
] as const);

export const WRITING_LENGTHS = Object.freeze(['short', 'medium', 'long'] as const);
