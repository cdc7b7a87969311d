import type { ActionBatch, BatchItem, BrowserToolName } from '#shared/browser/task.ts';
import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { list, oneOf, record } from '#shared/catalog/json-schema.ts';
import { hasRepeats } from '#shared/checks.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import * as shape from '#shared/shapes.ts';
import type { FieldState, FieldStateEntry } from './field-state.ts';

const EFFECTS = ['read', 'navigate', 'prepare', 'commit'] as const;
const MOST_ACTIONS = 6;

export type BrowserActionEffect = (typeof EFFECTS)[number];

/** One action of a batch, in the form of a single proposal. */
export interface BatchedAction extends BatchItem {
  readonly status: 'action';
  readonly evidence: string;
  readonly needs_user_input: false;
  readonly failure_reason: null;
}

/** What is needed of a proposal to tell which fields it sets. */
interface ProposedEdit {
  readonly tool: BrowserToolName | '';
  readonly effect: string;
}

type ExpectedField = Pick<FieldStateEntry, 'target'> &
  Partial<Pick<FieldStateEntry, 'value' | 'checked' | 'selected'>>;

const TEXT = { type: 'string' };

/** The tool with which the planner proposes several actions at once. */
export const browserActionBatchTool = deepFreeze({
  name: 'browser_action_batch',
  contractVersion: 1,
  inputSchema: record({
    actions: list(
      record({
        tool: TEXT,
        arguments: TEXT,
        effect: oneOf(...EFFECTS),
        message: TEXT,
      } satisfies Record<keyof BatchItem, object>),
      MOST_ACTIONS,
      1,
    ),
  }),
});

const isBatch = shape.record({ actions: shape.list(shape.anything, MOST_ACTIONS, 1) });
const isBatchItem = shape.record({
  tool: shape.text(),
  arguments: shape.text(),
  effect: shape.oneOf(...EFFECTS),
  message: shape.text(),
});

/** Gives every action of a batch, or throws: `validate` has seen all of them before the first may run. */
export function unpackBrowserActionBatch(
  proposal: {
    readonly status: string;
    readonly effect: string;
    readonly arguments: string;
    readonly evidence?: string | null;
  },
  validate: (tool: string, args: ToolArguments) => void,
): BatchedAction[] {
  const batch: unknown = JSON.parse(proposal.arguments);
  if (proposal.status !== 'action' || proposal.effect === 'blocked' || !isBatch(batch)) {
    throw new Error('Invalid browser action batch.');
  }
  return (batch as ActionBatch).actions.map((item) => {
    if (!isBatchItem(item)) throw new Error('Invalid browser batch action.');
    validate(item.tool, JSON.parse(item.arguments));
    const evidence = proposal.evidence ?? '';
    return { status: 'action', ...item, evidence, needs_user_input: false, failure_reason: null };
  });
}

/** The leading actions that may share one review: two or more edits of different native fields. */
export function reviewableBrowserActions<Action extends ProposedEdit & { readonly arguments: string }>(
  actions: readonly Action[],
  fieldState: FieldState,
): Action[] {
  const unclaimed = new Set(fieldState.map(({ target }) => target));
  const run: Action[] = [];
  for (const action of actions) {
    const expected = expectedFields(action, JSON.parse(action.arguments), fieldState);
    if (expected.length === 0 || !expected.every(({ target }) => unclaimed.delete(target))) break;
    run.push(action);
  }
  return run.length > 1 ? run : [];
}

/** What a preparing action should leave in its fields. Nothing for an action whose outcome cannot be foretold. */
function expectedFields(
  { tool, effect }: ProposedEdit,
  args: ToolArguments,
  fields: FieldState,
): ExpectedField[] {
  const { target = '', text, slowly, values } = args;
  if (effect !== 'prepare') return [];
  if (tool === 'browser_click') {
    const { type, checked } = fields.find((field) => field.target === target) ?? {};
    if (type === 'radio') return [{ target, checked: true }];
    return type === 'checkbox' ? [{ target, checked: !checked }] : [];
  }
  if (tool === 'browser_type') return slowly ? [] : [{ target, value: text }];
  if (tool === 'browser_select_option') return values?.length === 1 ? [{ target, value: values[0] }] : [];
  if (tool !== 'browser_fill_form') return [];
  return (args.fields ?? []).map(({ target, value }) => {
    const { type, control } = fields.find((field) => field.target === target) ?? {};
    if (type === 'checkbox' || type === 'radio') return { target, checked: value === 'true' };
    return control === 'select' ? { target, selected: [value] } : { target, value };
  });
}

/** The fields as an action should have left them, or null when its own edits did not come out as expected. */
export function fieldsAfter(
  action: ProposedEdit,
  args: ToolArguments,
  tracked: FieldState,
  observed: FieldState,
): FieldState | null {
  const edits = expectedFields(action, args, tracked);
  if (edits.length === 0 || hasRepeats(edits.map(({ target }) => target))) return null;
  const next = [...tracked];
  let replaced = 0;
  for (const edit of edits) {
    const index = next.findIndex(({ target }) => target === edit.target);
    const before = next[index];
    if (before?.type === 'radio' && edit.checked && !before.checked) replaced++;
    const after = observed.find(({ target }) => target === edit.target);
    if (!before || !after || !isSame({ ...after, ...edit }, after)) return null;
    next[index] = { ...before, value: after.value, checked: after.checked, selected: after.selected };
  }
  // Each choice takes the place of another one at most.
  return next.map((field) => {
    const isLeft = field.type === 'radio' && field.checked && replaced > 0;
    const after = isLeft && observed.find(({ target }) => target === field.target);
    if (!after || after.checked) return field;
    replaced--;
    return { ...field, checked: false };
  });
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
