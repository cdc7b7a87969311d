// What a call takes the place of: tools that take a whole record may empty what it doesn't give.
import { type JsonRecord, listOf, membersOf, textOf } from '../checks.ts';

/** What apps call the name of a record. */
export const NAMES = ['name', 'title', 'subject', 'summary', 'displayName', 'display_name', 'label'];

/** A member without anything in it, as JSON. */
export const EMPTY = ['""', '[]', '{}'];

/**
 * What a call leaves out of a whole record, with the defaults that its tool then may set, as JSON. A tool that changes a
 * record takes all of it when it can't do without the name. The defaults of another, such as an empty comment beside a new
 * status, replace nothing.
 */
export function defaultsLeftOut(
  inputSchema: unknown,
  args: JsonRecord,
): readonly (readonly [member: string, value: string])[] {
  const { required, properties } = membersOf(inputSchema);
  if (!listOf(required).some((member) => NAMES.includes(textOf(member)))) return [];
  return Object.entries(membersOf(properties))
    .map(([member, property]) => [member, JSON.stringify(membersOf(property).default ?? null)] as const)
    .filter(([member, value]) => value !== 'null' && !Object.hasOwn(args, member));
}

/**
 * Names of tools that put something beside what is there, send it, or take it away, and of modes that add. "update_post"
 * is none, nor is "address".
 */
const ONLY_NEW =
  /^(?!.*\b(?:change|edit|modify|patch|put|replace|save|set|update|upsert|write)\b).*(?:\b(?:add|answer|append|assign|attach|book|comment|create|delete|forward|insert|invite|log|new|post|prepend|remove|reply|respond|send|share)\b|antwort|hinzu|ergänz|ergaenz|anleg|erstell|entfern|lösch|loesch|senden|ajout|créer|creer|supprim|envoy|añad|anad|agreg|crear|elimin|enviar|aggiung|rimuov|invia)/iu;
const ADDING_MODE = /:"(?:add|append|insert|prepend)"/i;

/**
 * Whether a call says, by its tool's name or in an argument such as a mode, that it gives only what is new or goes. Any
 * other takes the place of what is there under the same name.
 */
export function takesOnlyNew(tool: string, args: JsonRecord): boolean {
  const words = tool.replace(/(?<=\p{Ll})(?=\p{Lu})|[._-]/gu, ' ');
  return ONLY_NEW.test(words) || ADDING_MODE.test(JSON.stringify(args));
}
