// What a planner chooses and writes, as the page's fields take it.
import { isRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { FieldStateEntry } from './field-state.ts';

type Fields = readonly Pick<FieldStateEntry, 'target' | 'options' | 'type'>[];

/**
 * A call's arguments with each option as it stands in its list, where planners write "student" for "Student", and with
 * 14:30 for "2:30 pm", which a time field doesn't know.
 */
export function withValuesAsTaken(given: string, known: Fields): string {
  const args = parseJson(given);
  if (!isRecord(args)) return given;
  const { target, text, values, fields, actions } = args;
  return JSON.stringify({
    ...args,
    ...(typeof text === 'string' && { text: asTaken(target, text, known) }),
    ...(Array.isArray(values) && { values: values.map((value) => asTaken(target, value, known)) }),
    ...(Array.isArray(fields) && {
      fields: fields.map((field) =>
        isRecord(field) && typeof field.value === 'string'
          ? { ...field, value: asTaken(field.target, field.value, known) }
          : field,
      ),
    }),
    // Of a batch.
    ...(Array.isArray(actions) && {
      actions: actions.map((action) =>
        isRecord(action) && typeof action.arguments === 'string'
          ? { ...action, arguments: withValuesAsTaken(action.arguments, known) }
          : action,
      ),
    }),
  });
}

const fold = (words: string) => words.replace(/\s+/g, ' ').trim().toLowerCase();

function asTaken(target: unknown, given: unknown, known: Fields): unknown {
  const field = known.find((one) => one.target === target);
  if (!field || typeof given !== 'string') return given;
  if (field.type === 'time') return inTwentyFourHours(given);
  const options = field.options ?? [];
  if (options.some(({ label, value }) => [label, value].includes(given))) return given;
  const [meant, ...others] = options.filter(({ label }) => fold(label) === fold(given));
  return meant && others.length === 0 ? meant.label : given;
}

function inTwentyFourHours(time: string): string {
  const twelve = /^\s*(0?[1-9]|1[0-2])(?:[:.]([0-5]\d))?\s*([ap])\.?m\.?\s*$/i.exec(time);
  if (!twelve) return time;
  const [, hours, minutes = '00', half = ''] = twelve;
  const hour = (Number(hours) % 12) + (half.toLowerCase() === 'p' ? 12 : 0);
  return `${String(hour).padStart(2, '0')}:${minutes}`;
}
