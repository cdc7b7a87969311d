import { isOneOf, isRecord, listOf } from '../../checks.ts';
import {
  areRecordPaths,
  isFieldName,
  isFieldNameList,
  requireRecord,
  requireText,
  requireTextList,
} from './field-rules.ts';

/** The read that tells which resources (sites, say) a task may address, and how the user picks one. */
export interface ResourceDiscovery {
  readonly resourceType: string;
  readonly tool: string;
  readonly readOnly: true;
  readonly optional?: boolean;
  readonly arguments: Readonly<Record<string, unknown>>;
  readonly contextFields: readonly string[];
  readonly bindingFields?: readonly string[];
  readonly pagination?: {
    readonly pageArgument: string;
    readonly pageField: string;
    readonly nextPageField: string;
    readonly firstPage: number;
  };
  readonly selection?: {
    readonly field: string;
    readonly recordPaths: readonly string[];
    readonly valueFields: readonly string[];
    readonly labelFields: readonly string[];
    readonly descriptionFields: readonly string[];
  };
}

export function requireResourceDiscovery(value: unknown, label: string): void {
  const name = `${label} resourceDiscovery`;
  requireRecord(value, `Execution policy ${name} must be an object.`);
  requireText(value.resourceType, `${name} resourceType`);
  requireText(value.tool, `${name} tool`);
  if (value.readOnly !== true) throw new Error(`Execution policy ${name} must be reviewed as read-only.`);
  if (value.optional !== undefined && typeof value.optional !== 'boolean') {
    throw new Error(`Execution policy ${name} optional must be boolean.`);
  }
  if (value.pagination !== undefined && !isPagination(value.pagination)) {
    throw new Error(`Invalid ${label} resource discovery pagination.`);
  }
  requireRecord(value.arguments, `Execution policy ${name} arguments must be an object.`);
  requireTextList(value.contextFields, `${name} contextFields`);
  if (value.bindingFields !== undefined) requireTextList(value.bindingFields, `${name} bindingFields`);
  if (value.selection !== undefined) requireSelection(value.selection, value.contextFields, label);
}

function isPagination(value: unknown): boolean {
  if (!isRecord(value) || Object.keys(value).length !== 4) return false;
  const { pageArgument, pageField, nextPageField, firstPage } = value;
  return (
    [pageArgument, pageField, nextPageField].every(isFieldName) &&
    pageField !== nextPageField &&
    Number.isInteger(firstPage) &&
    Number(firstPage) >= 0
  );
}

function requireSelection(value: unknown, contextFields: readonly string[], label: string): void {
  if (!isRecord(value) || !isFieldName(value.field)) {
    throw new Error(`Invalid ${label} resource selection field.`);
  }
  for (const key of ['valueFields', 'labelFields', 'descriptionFields']) {
    if (!isFieldNameList(value[key], `${label} resource selection ${key}`)) {
      throw new Error(`Invalid ${label} resource selection ${key}.`);
    }
  }
  if (!listOf(value.valueFields).every((field) => isOneOf(field, contextFields))) {
    throw new Error(`Invalid ${label} resource selection values.`);
  }
  if (!areRecordPaths(value.recordPaths, { atMost: 10 })) {
    throw new Error(`Invalid ${label} resource selection record paths.`);
  }
}
