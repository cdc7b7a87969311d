import { isOneOf, membersOf } from '../../checks.ts';
import { isFieldName, requireText, requireTextList } from './field-rules.ts';

/**
 * How to tell reads from writes of a tool that does many things and takes what to do as an argument. A call
 * reads when its action is a read action, or an execution action whose operation is a read operation.
 */
export interface OperationRule {
  readonly tool: string;
  /** Names of the arguments that carry the action and the operation. */
  readonly actionField: string;
  readonly operationField: string;
  readonly readActions: readonly string[];
  readonly executionActions: readonly string[];
  readonly readOperations: readonly string[];
  /** The argument that tells the tool, once the user has approved, that they did. */
  readonly confirmation?: { readonly container: string; readonly field: string };
}

/** Which reviewed operation a contract for some use of a tool relies on. */
interface OperationReference {
  readonly tool?: unknown;
  readonly actionField?: unknown;
  readonly operationField?: unknown;
  readonly executionAction?: unknown;
}

export function requireOperationRules(value: unknown, label: string): readonly OperationRule[] {
  if (value === undefined) return [];
  if (!Array.isArray(value) || value.length === 0) {
    throw new Error(`Execution policy ${label} operationTools must be a non-empty array.`);
  }
  const tools = new Set<string>();
  return value.map((rule) => {
    requireOperationRule(rule, label, tools);
    return rule;
  });
}

function requireOperationRule(
  value: unknown,
  label: string,
  tools: Set<string>,
): asserts value is OperationRule {
  const rule = membersOf(value);
  const { tool, confirmation } = rule;
  requireText(tool, `${label} operation tool`);
  if (tools.has(tool)) throw new Error(`Duplicate reviewed operation tool: ${tool}`);
  tools.add(tool);

  const fields = [rule.actionField, rule.operationField];
  if (confirmation !== undefined)
    fields.push(membersOf(confirmation).container, membersOf(confirmation).field);
  for (const field of fields) {
    if (!isFieldName(field)) throw new Error(`Invalid reviewed operation field: ${field}`);
  }

  const { readActions, executionActions, readOperations } = rule;
  requireTextList(readActions, `${label} ${tool} readActions`);
  requireTextList(executionActions, `${label} ${tool} executionActions`);
  requireTextList(readOperations, `${label} ${tool} readOperations`);
  if (readActions.some((action) => executionActions.includes(action))) {
    throw new Error(`Reviewed read and execution actions overlap: ${tool}`);
  }
}

export function findOperationRule(
  rules: readonly OperationRule[],
  { tool, actionField, operationField, executionAction }: OperationReference,
): OperationRule | undefined {
  return rules.find(
    (rule) =>
      rule.tool === tool &&
      rule.actionField === actionField &&
      rule.operationField === operationField &&
      isOneOf(executionAction, rule.executionActions),
  );
}
