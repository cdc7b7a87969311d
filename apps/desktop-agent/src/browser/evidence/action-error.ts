import { KEYBOARD_IN_USE } from '#shared/browser/keyboard-in-use.ts';
import type { BrowserFailureStage } from '#shared/browser/task.ts';
import { membersOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';

const TIMED_OUT = /timeout|timed out/i;
const CANCELLED = /abort|cancel/i;

const CANVAS_CAUSES = new Map<unknown, string>([
  ['dialog', 'A dialog opened'],
  ['navigation', 'The page navigated'],
  ['detached', 'The canvas was replaced'],
  ['layout', 'The canvas moved or resized'],
  ['covered', 'Another element covered the canvas target'],
  ['editable', 'A text field received focus'],
]);

/**
 * What the library says of a control that something covers. Of what is in the way, as a whole, only its tag
 * and classes are told.
 */
const COVERED =
  /.*<(\w[\w-]*)(?:[^<>]*?\sclass="([^"]*)")?[^\n<]*(?:<\/[\w-]+>)?(?: subtree)? intercepts pointer events/;

/** What was in the way, by its tag and classes, when the error says that something was. */
export function coverOf(message: string): string | null {
  const [, tag, classes = ''] = COVERED.exec(message) ?? [];
  return tag ? [tag, ...classes.split(/\s+/).filter(Boolean)].join('.').slice(0, 120) : null;
}

const GONE = /ref.*not found|no element|resolved to 0|detached/i;

/** Whether the page had taken the element away before anything reached it. */
export function isGone(error: unknown): boolean {
  const { stage } = membersOf(membersOf(error).browserAction);
  return stage === undefined ? GONE.test(errorMessage(error)) : stage === 'resolve';
}

/** Whether the error says that a control was disabled all the while. */
export const isDisabled = (message: string): boolean => /element is not enabled/.test(message);

const coveredBy = (cover: unknown) =>
  `The target is covered by another element (${cover}). Close or finish that first;`;

const DISABLED = 'The target is disabled. Do first what the page waits for;';

const WORDS_GONE =
  'The target has no such words to click on. What shows only under the pointer gets a reference of its own once you hover over what it lies in. No click was sent.';

export const FIELD_IN_USE =
  'Somebody has just begun to write in a field that this would fill in, so nothing was typed there. What they write stays. Fill in what is still empty.';

export const EDITOR_CHANGED =
  'The text in the editor changed while it was being written, so the rest was not typed. Look at what stands there now, and change only what is still to be changed.';

export const DRAWN_LIST =
  'The page draws this list itself and doesn’t show what is chosen behind it, so that was taken back. Click on the control that stands for it, and choose there.';

/** What a step was refused for, in words for the planner. */
export const refusalIn = (text: string): string | undefined =>
  [FIELD_IN_USE, EDITOR_CHANGED, DRAWN_LIST, KEYBOARD_IN_USE].find((refusal) => text.includes(refusal));

/** The first that matches the error's message counts. */
const SENTENCES: readonly (readonly [RegExp, string])[] = [
  [
    /not a <select>/,
    'The target is not a native dropdown. Selecting an option is not supported on this element.',
  ],
  [
    TIMED_OUT,
    'The browser action timed out. Its effect may be incomplete; inspect the page before retrying.',
  ],
  [GONE, 'The referenced element is no longer available on the page.'],
  [/closed|destroyed/i, 'The browser page or connection closed during this step.'],
  [CANCELLED, 'The operation was cancelled.'],
];

/** Says in a fixed sentence why a browser step failed. The error's own words may hold values of the page. */
export function browserActionError(
  error: unknown,
  {
    stage,
    actionAttempted,
  }: { readonly stage?: BrowserFailureStage; readonly actionAttempted?: boolean } = {},
): string {
  const code = errorCode(error);
  const message = errorMessage(error);
  const { browserAction, canvasTargetReason } = membersOf(error);
  const refusal = refusalIn(message);
  if (refusal) return refusal;
  if (code === 'BROWSER_CLICK_NOT_DISPATCHED') {
    const { stage: reached, cover, disabled, onWords } = membersOf(browserAction);
    if (cover) return `${coveredBy(cover)} no click was sent.`;
    if (disabled) return `${DISABLED} no click was sent.`;
    if (reached === 'resolve' && onWords) return WORDS_GONE;
    return reached === 'resolve'
      ? 'The target is no longer available in the current page. No click was sent.'
      : 'The target did not become ready for a click within 15 seconds. No click was sent.';
  }
  if (code === 'BROWSER_CANVAS_TARGET_CHANGED') {
    const cause = CANVAS_CAUSES.get(canvasTargetReason) ?? 'The canvas target changed';
    return `${cause} during input. Some inputs may already be entered; inspect the page before continuing.`;
  }
  if (stage === 'observe' && actionAttempted === false) {
    const wasStopped = code === 'REQUEST_CANCELLED' || CANCELLED.test(message);
    const how = wasStopped ? 'was stopped' : TIMED_OUT.test(message) ? 'timed out' : 'could not finish';
    return `Page inspection ${how} before any UI action ran. No changes were made.`;
  }
  const cover = coverOf(message);
  if (cover) return `${coveredBy(cover)} some fields may already be set.`;
  if (isDisabled(message)) return `${DISABLED} some fields may already be set.`;
  const known = SENTENCES.find(([pattern]) => pattern.test(message));
  return known?.[1] ?? 'The browser operation failed. Its outcome could not be confirmed.';
}
