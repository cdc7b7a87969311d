import { createSchemaTest, list, oneOf, pattern, record, text } from '#shared/catalog/json-schema.ts';
import { hasRepeats } from '#shared/checks.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import { REFERENCE_PATTERN } from '../session/snapshot-text.ts';

/** Exact values for up to six fields of one document. It holds no selector, code, key or submission. */
export interface BrowserFormPlan {
  readonly fields: readonly PlannedField[];
}

export type PlannedField = { readonly target: string; readonly value: string } & (
  | { readonly kind: 'fill' | 'select'; readonly query?: undefined; readonly option?: undefined }
  | {
      readonly kind: 'picker';
      /** Typed into the widget's search before the option is chosen. */
      readonly query?: string;
      readonly option: PlannedOption;
    }
);

/** An option of a list: found by its role and exact accessible name or, without a role, by its exact text. */
export interface PlannedOption {
  readonly name: string;
  readonly role?: 'option' | 'gridcell';
  readonly match?: 'text';
}

const NAME = text(1000);
const FIELD = record(
  { target: pattern(REFERENCE_PATTERN), kind: oneOf('fill', 'select', 'picker'), value: text(16_000, 0) },
  {
    query: text(1000, 0),
    option: {
      oneOf: [
        record({ role: oneOf('option', 'gridcell'), name: NAME }),
        record({ match: oneOf('text'), name: NAME }),
      ],
    },
  },
);

/** The tool with which the planner sets several fields in one reviewed proposal. */
export const browserFormPlanTool = deepFreeze({
  name: 'browser_set_fields',
  contractVersion: 1,
  inputSchema: record({ fields: list(FIELD, 6, 1) }),
});

const conforms = createSchemaTest<BrowserFormPlan>(browserFormPlanTool.inputSchema);

export function validateBrowserFormPlan(args: unknown): asserts args is BrowserFormPlan {
  const fitsItsKind = ({ kind, option, query }: PlannedField) =>
    kind === 'picker' ? option !== undefined : option === undefined && query === undefined;
  if (
    conforms(args) &&
    !hasRepeats(args.fields.map(({ target }) => target)) &&
    args.fields.every(fitsItsKind)
  ) {
    return;
  }
  throw new Error('Invalid structured field plan.');
}
