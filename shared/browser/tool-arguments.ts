import type { BrowserToolName } from './task.ts';

/** The arguments of the page tools, all in one record: each tool has a few of them. */
export interface ToolArguments extends OwnArguments {
  /** This and the next two are snapshot references. */
  readonly target?: string;
  readonly startTarget?: string;
  readonly endTarget?: string;
  readonly element?: string;
  readonly fields?: readonly FormFieldArgument[];
  readonly values?: readonly string[];
  readonly textGone?: string;
  readonly regex?: string;
  readonly slowly?: boolean;
  readonly url?: string;
  /** In seconds. */
  readonly time?: number;
  readonly key?: string;
  readonly x?: number;
  readonly y?: number;
  readonly button?: string;
  readonly modifiers?: readonly string[];
  readonly doubleClick?: boolean;
  readonly accept?: boolean;
  readonly promptText?: string;
}

/** What the session adds to the library's tools. `text` is also what `browser_type` types. */
export interface OwnArguments {
  readonly text?: string;
  readonly select?: boolean;
  readonly times?: number;
}

export interface FormFieldArgument {
  readonly target: string;
  readonly name?: string;
  readonly type?: FillableFieldType;
  readonly value: string;
}

/** Whether a value ticks a box. Planners also write "yes", "on" or what stands beside it. */
export const saysYes = (value: string): boolean =>
  !/^(false|no|off|0|un(check|tick|select)(ed)?|)$/i.test(value.trim());

export type FillableFieldType = 'textbox' | 'checkbox' | 'radio' | 'combobox' | 'slider';

/** The tools that only inspect the page. */
export const mcpReadTools: ReadonlySet<string> = new Set<BrowserToolName>([
  'browser_snapshot',
  'browser_find',
  'browser_wait_for',
]);

/** Every element that a call names. */
export function referencesOf({ target, startTarget, endTarget, fields = [] }: ToolArguments): string[] {
  return [target, startTarget, endTarget, ...fields.map((field) => field.target)].filter(
    (reference) => reference !== undefined,
  );
}
