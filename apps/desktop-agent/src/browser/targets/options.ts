// What a planner chooses in the page's lists.
import { isRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { FieldStateEntry } from './field-state.ts';

type Lists = readonly Pick<FieldStateEntry, 'target' | 'options'>[];

/** A call's arguments with each option as it stands in its list, where planners write "student" for "Student". */
export function withOptionsAsListed(text: string, lists: Lists): string {
  const args = parseJson(text);
  if (!isRecord(args)) return text;
  const { target, values, fields, actions } = args;
  // Spreading false adds nothing, so a call gains no key that it didn't have. A batch's arguments
  // are JSON text themselves and go through this same function again.
  return JSON.stringify({
    ...args,
    ...(Array.isArray(values) && { values: values.map((value) => asListed(target, value, lists)) }),
    ...(Array.isArray(fields) && {
      fields: fields.map((field) =>
        isRecord(field) && typeof field.value === 'string'
          ? { ...field, value: asListed(field.target, field.value, lists) }
          : field,
      ),
    }),
    // Of a batch.
    ...(Array.isArray(actions) && {
      actions: actions.map((action) =>
        isRecord(action) && typeof action.arguments === 'string'
          ? { ...action, arguments: withOptionsAsListed(action.arguments, lists) }
          : action,
      ),
    }),
  });
}

const fold = (words: string) => words.replace(/\s+/g, ' ').trim().toLowerCase();

function asListed(target: unknown, chosen: unknown, lists: Lists): unknown {
  // An unlisted target or null options give an empty list, and the choice passes through
  // unchanged.
  const options = lists.find((list) => list.target === target)?.options ?? [];
  // An exact label or value wins before any folding: "2" stays "2" where it is the value of
  // "Student".
  if (typeof chosen !== 'string' || options.some(({ label, value }) => [label, value].includes(chosen)))
    return chosen;
  // Only a single loose match counts. "student" becomes "Student", but "it" stays as written
  // beside both "IT" and "It".
  const [meant, ...others] = options.filter(({ label }) => fold(label) === fold(chosen));
  return meant && others.length === 0 ? meant.label : chosen;
}
