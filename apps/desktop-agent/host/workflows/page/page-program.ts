/*
 * Turns the recorder and its helper functions into one string of script that a document can
 * evaluate by itself. The helpers become source text once, when this module loads. Each call then
 * adds only the prefix and the limit on text.
 */
import { isSecretField } from '#shared/browser/sensitive-fields.ts';
import { elementLabel } from '#shared/workflows/element-label.in-page.ts';
import { lettersOf } from '#shared/workflows/letters.in-page.ts';
import { listOptions } from '#shared/workflows/list-options.in-page.ts';
import { LONGEST_RECORDED_TEXT } from '#shared/workflows/recording.ts';
import { isSwitchedOn } from '#shared/workflows/switched-on.in-page.ts';
import { tellApart } from '#shared/workflows/tell-apart.in-page.ts';
import { textFormats } from '#shared/workflows/text-formats.in-page.ts';
import { describeElement } from './describe-element.in-page.ts';
import { createDrags } from './drags.in-page.ts';
import { createElements } from './elements.in-page.ts';
import { createEnterKey } from './enter-key.in-page.ts';
import { createKeyedLists } from './keyed-lists.in-page.ts';
import { installWorkflowRecorder, type RecorderParts } from './recorder.in-page.ts';
import { createWrittenFields } from './written-fields.in-page.ts';

/**
 * Only the source of these functions travels, so none may use an import or a variable of its own
 * module at run time. What one needs from another must reach it as an argument.
 */
const PARTS: RecorderParts = {
  createElements,
  createWrittenFields,
  createEnterKey,
  createKeyedLists,
  createDrags,
  isSecret: isSecretField,
  describeElement,
  elementLabel,
  tellApart,
  textFormats,
  isSwitchedOn,
  listOptions,
  lettersOf,
};
/**
 * Putting a function into a template string yields its source, so an entry reads like "isSecret:
 * function …", under the key and not the function's own name.
 */
const SOURCES = Object.entries(PARTS).map(([name, part]) => `${name}: ${part}`);

/** Has a document report what the person does there, in console lines that begin with the prefix. */
export function recorderProgram(prefix: string): string {
  // As JSON the prefix becomes a quoted literal: a"b arrives as "a\"b" and can't end the string
  // early.
  const given = [JSON.stringify(prefix), LONGEST_RECORDED_TEXT, `{ ${SOURCES.join(', ')} }`];
  // The parentheses make the source an expression, which can be called at once.
  return `(${installWorkflowRecorder})(${given.join(', ')})`;
}
