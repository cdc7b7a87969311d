/*
 * Decides whether a workflow's input schema can be shown, and narrows its type if so. Small shapes
 * are combined into one check for each kind of field, and these into one set for each schema
 * version. The outer form is checked first, since the version found there selects the set that its
 * fields are held against. Rules that span several members, such as a default that must be among
 * the options, run as a second condition beside the shape.
 */
import { hasRepeats, isOneOf, isRecord, listOf, matches, membersOf } from '../checks.ts';
import {
  both,
  distinct,
  either,
  flag,
  list,
  nullable,
  oneOf,
  optional,
  record,
  type Shape,
  text,
  whole,
} from '../shapes.ts';

/**
 * A schema must state this version before a field may use enum or a publishing connection.
 */
export const WORKFLOW_INPUT_DISPLAY_SCHEMA_VERSION = 2;

/** What a workflow asks the person for, and how each input is shown. */
export interface WorkflowInputSchema {
  /** Without one it is version 1. */
  readonly schemaVersion?: 1 | typeof WORKFLOW_INPUT_DISPLAY_SCHEMA_VERSION | null;
  readonly type: 'object';
  readonly properties: Readonly<Record<string, WorkflowInputField>>;
  readonly required: readonly string[];
}

export type WorkflowInputField = TextInput | NumberInput | ChoiceInput;

interface InputDisplay {
  /** The label; without one it is the field's name. */
  readonly title?: string;
  /** The question, when the field is asked for alone. */
  readonly description?: string;
  /** Ask for the field even when it isn't required. */
  readonly collect?: boolean;
  /** Of the button, when the field is the last one. */
  readonly confirmLabel?: string;
  readonly inputPlaceholder?: string;
  /** False for an address whose entry shall suggest none. */
  readonly enableSuggestions?: boolean;
  /** False to leave out the suggestions that come from a web search. */
  readonly allowSearchSuggestions?: boolean;
  /** Shown after an entry that isn't valid. */
  readonly invalidDescription?: string;
}

/**
 * The type lets these members stand together, but the check is stricter: enum goes with no format,
 * and connectionProvider only with 'publishing-connection'.
 */
export interface TextInput extends InputDisplay {
  readonly type: 'string';
  readonly format?: (typeof TEXT_FORMATS)[number] | 'publishing-connection';
  readonly default?: string;
  readonly enum?: readonly string[];
  readonly connectionProvider?: 'wordpress';
}

export interface NumberInput extends InputDisplay {
  readonly type: 'integer';
  readonly minimum?: number;
  readonly default?: number;
}

export interface ChoiceInput extends InputDisplay {
  readonly type: 'array';
  readonly options: readonly { readonly value: string; readonly label: string }[];
  readonly minItems?: number;
  readonly default?: readonly string[];
}

/**
 * 'publishing-connection' is kept out of this list because isConnection accepts it, and only
 * together with a provider.
 */
const TEXT_FORMATS = ['uri', 'email', 'local-resume', 'job-search-schedule'] as const;

/**
 * Serves for field names and for the values of options alike. Capitals pass, but the first
 * character must be a letter: 'a1' is a name, '1a' is none.
 */
const isName: Shape = (value) => matches(value, /^[a-z][a-z0-9_-]{0,79}$/i);
/**
 * Beyond the safe range neighbouring whole numbers can't be told apart, so 2 ** 53 is refused.
 */
const isWholeNumber: Shape = Number.isSafeInteger;

const display = {
  title: optional(text(160)),
  description: optional(text(1_000)),
  collect: optional(flag),
  confirmLabel: optional(text(160)),
  inputPlaceholder: optional(text(160)),
  enableSuggestions: optional(flag),
  allowSearchSuggestions: optional(flag),
  invalidDescription: optional(text(1_000)),
};

const textField = { ...display, type: oneOf('string'), default: optional(text(8_000)) };
const isText = record({ ...textField, format: optional(oneOf(...TEXT_FORMATS)) });
/**
 * A preset must be one of the allowed texts: with x and y, 'y' passes and 'z' doesn't. Without a
 * preset only repeats matter.
 */
const isOneOfTexts = both(record({ ...textField, enum: list(text(80, 1), 20, 1) }), (field) => {
  const { enum: allowed, default: preset } = membersOf(field);
  return !hasRepeats(listOf(allowed)) && (preset === undefined || listOf(allowed).includes(preset));
});
const isConnection = record({
  ...textField,
  format: oneOf('publishing-connection'),
  connectionProvider: oneOf('wordpress'),
});

const isNumber = both(
  record({
    ...display,
    type: oneOf('integer'),
    minimum: optional(isWholeNumber),
    default: optional(isWholeNumber),
  }),
  (field) => {
    const { minimum, default: preset } = membersOf(field);
    // The two are compared only when both are there. A minimum of -1 admits a default of -1, while
    // 1 refuses 0.
    return minimum === undefined || preset === undefined || Number(preset) >= Number(minimum);
  },
);

const isChoice = both(
  record({
    ...display,
    type: oneOf('array'),
    options: distinct('value', list(record({ value: isName, label: text(160, 1) }), 20, 1)),
    minItems: optional(whole(20)),
    default: optional(list(isName, 20)),
  }),
  (field) => {
    const { options, minItems, default: preset } = membersOf(field);
    const values = listOf(options).map((option) => membersOf(option).value);
    const chosen = listOf(preset);
    // With two options a minItems of 2 can be met and 3 can't; a missing one counts as 0. A
    // missing default is read as an empty list, which passes both other conditions.
    return (
      Number(minItems ?? 0) <= values.length &&
      !hasRepeats(chosen) &&
      chosen.every((value) => values.includes(value))
    );
  },
);

/**
 * Version 1 knows plain texts, numbers and choices. Widening this set would also change what
 * schemas without a version may hold.
 */
const isFirstVersionField = either(either(isText, isNumber), isChoice);
const isField = either(either(isFirstVersionField, isOneOfTexts), isConnection);

/**
 * Properties need only be a record here, because how each field is checked depends on the version
 * beside it.
 */
const isInputSchema = record({
  schemaVersion: nullable(oneOf(1, WORKFLOW_INPUT_DISPLAY_SCHEMA_VERSION)),
  type: oneOf('object'),
  properties: isRecord,
  required: list((value) => typeof value === 'string', 20),
});

/** Gives the schema back when its inputs can be shown. */
export function validateWorkflowInputDisplay(schema: unknown): WorkflowInputSchema {
  // The caller gets the object it passed in, so changes made to it later aren't checked again.
  if (!isWorkflowInputSchema(schema)) throw new Error('Unsupported workflow input display schema.');
  return schema;
}

function isWorkflowInputSchema(value: unknown): value is WorkflowInputSchema {
  if (!isInputSchema(value)) return false;
  const { schemaVersion, properties, required } = membersOf(value);
  // Only the number 2 selects the wider set; 1, null and a missing version all get the first.
  const isKnownField =
    schemaVersion === WORKFLOW_INPUT_DISPLAY_SCHEMA_VERSION ? isField : isFirstVersionField;
  const fields = Object.entries(membersOf(properties));
  const names = fields.map(([name]) => name);
  // Every required name must belong to a field and appear once: with f0 and f1, ['f0', 'f0'] and
  // ['f2'] are both refused.
  return (
    fields.length <= 20 &&
    fields.every(([name, field]) => isName(name) && isKnownField(field)) &&
    !hasRepeats(listOf(required)) &&
    listOf(required).every((name) => isOneOf(name, names))
  );
}
