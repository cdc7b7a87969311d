import type { OfferedTool } from '#shared/ai/facts/browser-decision.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { oneLine } from '#shared/text/one-line.ts';

/**
 * Tools as a model reads them best and shortest: a line each, with "?" behind the arguments that may be missing. Words
 * of our own for the tools stand in place of what their maker says of them and of their arguments.
 */
export function toolLines(tools: unknown, words?: Readonly<Record<string, string>>): string {
  const lines = listOf(tools).map((tool) => {
    const { name, description, inputSchema } = membersOf(tool as Unread<OfferedTool>);
    const told = oneLine(words?.[textOf(name)] ?? description);
    return `- ${textOf(name)} ${argumentsIn(inputSchema)}${told && `: ${told}`}`;
  });
  return lines.join('\n');

  function argumentsIn(schema: unknown): string {
    const { properties, required } = membersOf(schema);
    if (isComplex(membersOf(schema))) return JSON.stringify(schema);
    const members = Object.entries(membersOf(properties)).map(([name, member]) => {
      const told = words ? '' : oneLine(membersOf(member).description);
      const about = [kindOf(member), defaultOf(member), told && `(${told})`].filter(Boolean).join(' ');
      return `${name}${listOf(required).includes(name) ? '' : '?'}${about && `: ${about}`}`;
    });
    return `{${members.join(', ')}}`;
  }

  /**
   * The type of an argument, in short. Nothing for a text, and the schema itself where it says more than fits
   * into a line.
   */
  function kindOf(schema: unknown): string {
    const { type, enum: choices, items, properties, description: _, ...rules } = membersOf(schema);
    // Of our own tools, the words say when which of them is meant.
    if (words && Array.isArray(rules.oneOf))
      return rules.oneOf.map((one) => kindOf(one) || 'text').join(' or ');
    if (isComplex(rules)) return JSON.stringify(schema);
    if (Array.isArray(choices)) return choicesIn(choices);
    if (isRecord(properties)) return argumentsIn(schema);
    if (items) return `[${kindOf(items) || 'text'}, …]`;
    const { format, minimum, maximum, additionalProperties } = rules;
    if (isRecord(additionalProperties)) return `{any name: ${kindOf(additionalProperties) || 'text'}, …}`;
    const kind = type === 'string' ? textOf(format) : [type ?? 'anything'].flat().join(' or ');
    const bounds = [isBound(minimum) && `from ${minimum}`, isBound(maximum) && `up to ${maximum}`];
    return [kind, ...bounds].filter(Boolean).join(' ');
  }
}

/**
 * Whether a limit says something. Some say of every whole number that it is none beyond what a program can
 * count.
 */
const isBound = (limit: unknown) =>
  limit !== undefined && Math.abs(Number(limit)) !== Number.MAX_SAFE_INTEGER;

/** What the app does when nothing is said, such as mailing everybody, or emptying the notes of a record. */
function defaultOf(schema: unknown): string {
  const value = JSON.stringify(membersOf(schema).default ?? null);
  return /^(?:null$|\[.{2}|\{.{2})/.test(value) ? '' : `by default ${value}`;
}

const COMPLEX = [
  ...['oneOf', 'anyOf', 'allOf', 'not', 'if', 'const'],
  ...['$ref', '$defs', 'definitions', 'patternProperties'],
];
const isComplex = (rules: JsonRecord) => COMPLEX.some((rule) => Object.hasOwn(rules, rule));
const MOST_CHOICES = 20;

/** The choices of an argument. The keys of a keyboard need not be named one by one. */
function choicesIn(choices: readonly unknown[]): string {
  const named = choices.filter((choice) => choices.length <= MOST_CHOICES || textOf(choice).length !== 1);
  const names = named.map((choice) => JSON.stringify(choice));
  return [...names, ...(named.length < choices.length ? ['a letter or digit'] : [])].join(' | ');
}
