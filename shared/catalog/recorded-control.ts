import { isRecord, membersOf, textOf, withoutAbsent } from '../checks.ts';
import { parseWebUrl } from '../web/web-url.ts';

/** What is kept of the control that a person used while a workflow was recorded: nothing they typed. */
export interface RecordedControl {
  readonly tag?: string;
  readonly inputType?: string;
  readonly autocomplete?: string;
  readonly required?: true;
  readonly submit?: true;
  readonly formMethod?: string;
  readonly formAction?: string;
}

export function sanitizeRecordedControl(value: unknown): RecordedControl | null {
  if (!isRecord(value)) return null;
  const control: RecordedControl = withoutAbsent({
    tag: word(value.tag, 40) || undefined,
    inputType: word(value.inputType, 40) || undefined,
    autocomplete: shortText(value.autocomplete, 80) || undefined,
    required: value.required ? true : undefined,
    submit: value.submit ? true : undefined,
    formMethod: word(value.formMethod, 12).replace(/[^a-z]/g, '') || undefined,
    formAction: parseWebUrl(value.formAction)?.href,
  });
  return Object.keys(control).length > 0 ? control : null;
}

/** Whether a key uses the control that has the focus. Others only lead past it, or change what stands in it. */
export const usesControl = (key: unknown) => /(^|\+)(Enter|Space|)$|^ $/.test(textOf(key));

/** Whether a key deletes what is marked, where no field has the focus. */
export const erasesMarked = (key: unknown) => /(^|\+)(Backspace|Delete)$/.test(textOf(key));

/** Whether a recorded step sent a form off. One whose method isn't known counts, since it may change something. */
export function isFinalRecordedAction(step: unknown): boolean {
  const { action, control, key } = membersOf(step);
  const { submit, inputType, formMethod } = membersOf(control);
  const method = textOf(formMethod).toLowerCase();
  // Any button is of that type unless it says otherwise. Outside a form it sends nothing.
  const submits = submit === true || (textOf(inputType).toLowerCase() === 'submit' && method !== '');
  const mayUse =
    action === 'click' ||
    action === 'check' ||
    (action === 'press' && (usesControl(key) || erasesMarked(key)));
  return mayUse && submits && method !== 'get';
}

function word(value: unknown, longest: number): string {
  return shortText(value, longest)
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, '');
}

function shortText(value: unknown, longest: number): string {
  return textOf(value).trim().slice(0, longest);
}
