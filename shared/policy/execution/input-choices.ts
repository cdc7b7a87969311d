import { isOneOf, listOf } from '../../checks.ts';
import { areRecordPaths, isFieldName, isFieldNameList, requireRecord } from './field-rules.ts';
import { findOperationRule, type OperationRule } from './operation-rules.ts';

/** A tool that lists what the user can choose from when an input is missing. */
export interface InputChoiceSource {
  readonly tool: string;
  /** The input that the choices are for. */
  readonly field: string;
  readonly siteField: string;
  readonly recordPaths: readonly string[];
  readonly idFields: readonly string[];
  readonly labelFields?: readonly string[];
  readonly descriptionFields?: readonly string[];
  /** All four or none: the reviewed read operation of a tool that also writes. */
  readonly actionField?: string;
  readonly operationField?: string;
  readonly executionAction?: string;
  readonly operation?: string;
}

interface ReviewedTools {
  readonly label: string;
  readonly rules: readonly OperationRule[];
  readonly readOnlyTools: unknown;
}

export function requireInputChoiceSources(value: unknown, reviewed: ReviewedTools): void {
  if (value === undefined) return;
  if (!Array.isArray(value) || value.length > 20) throw new Error('Invalid provider input choice sources.');
  for (const source of value) requireInputChoiceSource(source, reviewed);
}

function requireInputChoiceSource(source: unknown, reviewed: ReviewedTools): void {
  requireRecord(source, 'Invalid provider input choice source.');
  const operationFields = [source.actionField, source.operationField].filter((field) => field !== undefined);
  if (![source.field, source.siteField, ...operationFields].every(isFieldName)) throw invalidField();
  if (!isFieldNameList(source.idFields, `${reviewed.label} choice identifiers`)) throw invalidField();
  if (!areRecordPaths(source.recordPaths, { atMost: 20, longest: 200 })) {
    throw new Error('Invalid provider choice record paths.');
  }

  requireReviewedRead(source, reviewed);

  for (const key of ['labelFields', 'descriptionFields']) {
    if (source[key] === undefined) continue;
    if (!isFieldNameList(source[key], `${reviewed.label} choice ${key}`)) throw invalidField();
  }
}

/**
 * Fails when the call for choices isn't reviewed as a read. They are fetched without asking the user, so it
 * must be known to change nothing.
 */
function requireReviewedRead(source: Record<string, unknown>, { rules, readOnlyTools }: ReviewedTools): void {
  const { actionField, operationField, executionAction, operation } = source;
  if ([actionField, operationField, executionAction, operation].every((field) => field === undefined)) {
    if (isOneOf(source.tool, listOf(readOnlyTools))) return;
    throw new Error('Provider choices require an explicitly reviewed read tool.');
  }
  const rule = findOperationRule(rules, source);
  if (rule && isOneOf(operation, rule.readOperations)) return;
  throw new Error('Provider choices require an explicitly reviewed read operation.');
}

function invalidField(): Error {
  return new Error('Invalid provider input choice field.');
}
