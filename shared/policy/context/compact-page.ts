/*
 * Cuts what is told of a page to a budget, either its two texts alone or its visible text with
 * structured sections. Both ways return a new object that keeps the other members, and set
 * `contextPartial` when visible text is cut.
 */
import { type JsonRecord, listOf, membersOf, textOf, withoutAbsent } from '../../checks.ts';
import type { FeatureContextBudget } from './feature-context.ts';

interface PageSnapshot {
  readonly visibleText?: unknown;
  readonly pageContent?: unknown;
  readonly contextPartial?: unknown;
}

interface AskPageEvidence {
  readonly visibleText?: unknown;
  readonly textPartial?: unknown;
  readonly sections?: unknown;
  readonly contextPartial?: unknown;
}

/** A page's text and content as a finished task saw them. */
export function compactPageSnapshot<Snapshot extends PageSnapshot>(
  evidence: Snapshot,
  limits: FeatureContextBudget<'pageSnapshot'>,
): Snapshot {
  const budgets = { visibleText: limits.visibleTextChars, pageContent: limits.pageContentChars };
  // Lists only strings over their limit, so a missing or non-text member is neither added nor
  // changed. With a limit of 3, `long` becomes `lon`.
  const cut = Object.entries(budgets).flatMap(([field, longest]) => {
    const text = (evidence as JsonRecord)[field];
    return typeof text === 'string' && text.length > longest ? [[field, text.slice(0, longest)]] : [];
  });
  // When nothing was cut this is `false`, which spreads to nothing and leaves marks that the
  // evidence already had.
  const isCut = cut.length > 0 && { contextPartial: true, textPartial: true };
  return { ...evidence, ...Object.fromEntries(cut), ...isCut };
}

/** The text and structure of a page that the user asks about. Sections are kept in order until they are too much. */
export function compactAskPageEvidence<Evidence extends AskPageEvidence>(
  evidence: Evidence,
  limits: FeatureContextBudget<'askPage'>,
) {
  const visibleText = textOf(evidence.visibleText);
  const all = listOf(evidence.sections);
  const sections: JsonRecord[] = [];
  let size = '[]'.length;
  for (const section of all.slice(0, limits.sections)) {
    const compact = compactSection(membersOf(section), limits);
    // A comma is counted for the last section too, so a single section needs its own JSON length
    // plus 3.
    size += JSON.stringify(compact).length + ','.length;
    // Stops instead of skipping: a shorter section further on is not taken, so what is kept is an
    // unbroken start of the page.
    if (size > limits.serializedSectionChars) break;
    sections.push(compact);
  }

  const isTextCut = visibleText.length > limits.textChars;
  return {
    ...evidence,
    visibleText: visibleText.slice(0, limits.textChars),
    sections,
    contextPartial: evidence.contextPartial === true || isTextCut || sections.length < all.length,
    ...(isTextCut && { textPartial: true }),
  };
}

function compactSection(section: JsonRecord, limits: FeatureContextBudget<'askPage'>): JsonRecord {
  const { text, headers, rows, fields } = section;
  // The members named below are set even when the section lacks them; `withoutAbsent` takes the
  // `undefined` ones out again.
  return withoutAbsent({
    ...section,
    text: typeof text === 'string' ? text.slice(0, limits.sectionChars) : text,
    headers: Array.isArray(headers) ? headers.slice(0, limits.columns) : headers,
    rows: Array.isArray(rows)
      ? rows.slice(0, limits.rows).map((row) => listOf(row).slice(0, limits.columns))
      : rows,
    fields: Array.isArray(fields)
      ? fields.slice(0, limits.fields).map((field) => compactField(field, limits.fieldChars))
      : fields,
  });
}

function compactField(value: unknown, longest: number): JsonRecord {
  const field = membersOf(value);
  return {
    ...field,
    name: textOf(field.name).slice(0, longest),
    value: textOf(field.value).slice(0, longest),
  };
}
