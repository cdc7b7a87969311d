import { isFilledText, isOneOf } from '../../checks.ts';
import {
  areRecordPaths,
  isFieldName,
  isFieldNameList,
  requireRecord,
  requireText,
  requireTextList,
} from './field-rules.ts';
import { findOperationRule, type OperationRule } from './operation-rules.ts';

const PUBLISHING_FIELDS = [
  'actionField',
  'operationField',
  'paramsField',
  'siteField',
  'contentField',
  'titleField',
  'slugField',
  'authorField',
  'resultStatusField',
] as const;

const MEDIA_FIELDS = [
  'actionField',
  'operationField',
  'paramsField',
  'siteField',
  'contentField',
  'filenameField',
  'mimeField',
] as const;

/** How content is published through a tool and how its result is read. */
export interface ContentPublishing extends Readonly<Record<(typeof PUBLISHING_FIELDS)[number], string>> {
  readonly tool: string;
  readonly executionAction: string;
  readonly operations: readonly string[];
  readonly defaultSlugLabel: string;
  readonly defaultAuthorLabel: string;
  readonly resultRecordPaths: readonly string[];
  readonly resultIdFields: readonly string[];
  readonly resultUrlFields?: readonly string[];
  readonly resultOperations: readonly string[];
  readonly draftStates: readonly string[];
}

/** How a file is uploaded through a tool, and the content operations that may then use it. */
export interface MediaUpload extends Readonly<Record<(typeof MEDIA_FIELDS)[number], string>> {
  readonly altField?: string;
  readonly tool: string;
  readonly executionAction: string;
  readonly operation: string;
  readonly contentOperations: readonly string[];
}

export function requireContentPublishing(
  value: unknown,
  label: string,
  rules: readonly OperationRule[],
): void {
  if (value === undefined) return;
  requireRecord(value, 'Invalid reviewed content publishing contract.');
  for (const key of PUBLISHING_FIELDS) {
    if (!isFieldName(value[key])) throw new Error(`Invalid content publishing field: ${key}`);
  }
  for (const key of ['defaultSlugLabel', 'defaultAuthorLabel']) {
    if (!isFilledText(value[key], 500)) throw new Error(`Invalid content publishing label: ${key}`);
  }

  const { operations, resultIdFields, resultOperations, draftStates, resultUrlFields } = value;
  requireTextList(operations, `${label} content publishing operations`);
  if (!isFieldNameList(resultIdFields, `${label} publishing resultIdFields`)) {
    throw new Error('Invalid publication result ID field.');
  }
  requireTextList(resultOperations, `${label} publishing resultOperations`);
  requireTextList(draftStates, `${label} publishing draftStates`);
  if (
    resultUrlFields !== undefined &&
    !isFieldNameList(resultUrlFields, `${label} publishing resultUrlFields`)
  ) {
    throw new Error('Invalid publication result URL field.');
  }
  if (!areRecordPaths(value.resultRecordPaths, { longest: 200 })) {
    throw new Error('Invalid publication result paths.');
  }

  const rule = findOperationRule(rules, value);
  const known = [...operations, ...(rule?.readOperations ?? [])];
  if (!writesOnly(rule, operations) || !resultOperations.every((operation) => isOneOf(operation, known))) {
    throw new Error('Content publishing requires a reviewed state-changing operation tool.');
  }
}

export function requireMediaUpload(value: unknown, label: string, rules: readonly OperationRule[]): void {
  if (value === undefined) return;
  requireRecord(value, 'Invalid reviewed media upload contract.');
  const fields = value.altField ? [...MEDIA_FIELDS, 'altField'] : MEDIA_FIELDS;
  for (const key of fields) {
    if (!isFieldName(value[key])) throw new Error(`Invalid media upload field: ${key}`);
  }

  const { operation, contentOperations } = value;
  requireText(operation, `${label} media upload operation`);
  requireTextList(contentOperations, `${label} media content operations`);
  if (!writesOnly(findOperationRule(rules, value), [operation, ...contentOperations])) {
    throw new Error('Media uploads and content writes require a reviewed state-changing operation tool.');
  }
}

/**
 * Whether none of these operations is reviewed as a read. Such a one runs without the user's approval, so no
 * write may pass for it.
 */
function writesOnly(rule: OperationRule | undefined, operations: readonly string[]): boolean {
  return rule !== undefined && !operations.some((operation) => isOneOf(operation, rule.readOperations));
}
