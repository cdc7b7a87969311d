import { type JsonRecord, listOf, membersOf, pick, textOf } from '../../checks.ts';
import type { FeatureContextBudget } from './feature-context.ts';

interface BrowserEvidence {
  readonly title?: unknown;
  readonly visibleText?: unknown;
  readonly truncated?: unknown;
  readonly interactiveElements?: unknown;
  readonly dialogs?: unknown;
}

/**
 * All that is sent of a password, card or one-time-code field: what it is and where, nothing that was typed
 * into it or that a page may have copied out of it.
 */
const PROTECTED_FIELD_MEMBERS = [
  'index',
  'tag',
  'role',
  'selector',
  'type',
  'disabled',
  'protectedField',
  'bounds',
] as const;

/** What the AI sees of a page that it works in, beside the picture. */
export function compactBrowserEvidence<Evidence extends BrowserEvidence>(
  evidence: Evidence,
  limits: FeatureContextBudget<'browserEvidence'>,
) {
  const elements = listOf(evidence.interactiveElements);
  return {
    ...evidence,
    title: textOf(evidence.title).slice(0, limits.titleChars),
    visibleText: textOf(evidence.visibleText).slice(0, limits.textChars),
    truncated: evidence.truncated === true || elements.length > limits.elements,
    interactiveElements: elements
      .slice(0, limits.elements)
      .map((element) => compactElement(membersOf(element), limits.elementChars)),
    dialogs: listOf(evidence.dialogs)
      .slice(0, limits.dialogs)
      .map(membersOf)
      .map((dialog) => ({ ...dialog, text: textOf(dialog.text).slice(0, limits.dialogChars) })),
  };
}

function compactElement(element: JsonRecord, longest: number): JsonRecord {
  if (element.protectedField) {
    return { ...pick(element, PROTECTED_FIELD_MEMBERS), text: null, ariaLabel: null };
  }
  const cut = (value: unknown) =>
    value === null || value === undefined ? null : String(value).slice(0, longest);
  return { ...element, text: cut(element.text), ariaLabel: cut(element.ariaLabel) };
}
