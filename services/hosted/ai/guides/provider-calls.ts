// The calls that a model makes of a connected app's tools: what they lack, and which records they pick.
import type { OfferedTool } from '#shared/ai/facts/browser-decision.ts';
import type { AnyFacts } from '#shared/ai/operations.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { PROVIDER_EVIDENCE_TOOL } from '#shared/policy/evidence/planner-tools.ts';
import type { ProviderTranscriptEntry } from '#shared/providers/plan.ts';
import { choiceIn } from '../model/fit-form.ts';
import { ADDRESS, leavesOut } from './addresses.ts';
import { UnfitReply } from './guide.ts';
import { addsSomething } from './same-thing.ts';

interface Call {
  readonly tool?: string | undefined;
  readonly arguments?: JsonRecord | undefined;
}

/** A call of a tool that there is. The application ends the whole task for one that it does not have. */
export function callOf({ tool: name, arguments: args }: Call, { tools }: AnyFacts) {
  const offered = listOf(tools as Unread<readonly OfferedTool[]>).map(membersOf);
  const toolNames = offered.map((one) => textOf(one.name));
  const meant = (called = '') => choiceIn({ enum: toolNames }, called);
  // Some put the app's name before it: "Notes.add_note".
  const known = tools ? (meant(name) ?? meant(name?.split('.').at(-1))) : name;
  if (!known) throw new UnfitReply(`tool must be one of: ${toolNames.join(', ') || 'none is left, so end'}.`);
  const { inputSchema } = offered.find((one) => one.name === known) ?? {};
  return { tool: { name: known }, ...(args && { arguments: withTypes(args, membersOf(inputSchema)) }) };
}

/** What the call that waits has and its new version lacks. "Pin it, too" makes many models give only the pin. */
export function leftOut(
  { tool: name, arguments: args }: Call,
  { request, provider, context }: AnyFacts,
): string[] {
  const { proposedCall, takesPlace, userRequest } = membersOf(context);
  const before = membersOf(proposedCall);
  // Two apps may have a tool of one name, and each its own arguments for it.
  const isOfOtherApp = Boolean(before.service && provider) && before.service !== provider;
  if (!takesPlace || before.tool !== name || isOfOtherApp) return [];
  return missingIn(membersOf(args), membersOf(before.arguments), textOf(userRequest) || textOf(request));
}

/** What a call leaves out of a record, when the tool says that it replaces all of it. */
export function clearedBy({ tool: called, arguments: args }: Call, { tools }: AnyFacts): string[] {
  const { description, inputSchema } = membersOf(
    listOf(tools).find((offered) => membersOf(offered).name === called),
  );
  const isToRecord = changesRecord(textOf(called));
  if (!isToRecord || !CLEARS_THE_REST.test(textOf(description))) return [];
  return Object.keys(membersOf(membersOf(inputSchema).properties)).filter(
    (name) => !Object.hasOwn(membersOf(args), name),
  );
}

const LEFT_OUT = '(?:left out|omitted|missing|absent|not (?:given|included|passed|provided|sent|specified))';
const GOES = '(?:clear|delet|eras|lost|null|remov|reset|unset)';
/** "Fields left out are cleared", "Clears omitted fields", but not "Omitted fields are not cleared". */
const CLEARS_THE_REST = new RegExp(
  `\\b${LEFT_OUT}\\b(?:(?!\\bnot\\b|n['’]t\\b)[^.;]){0,40}\\b${GOES}|\\b${GOES}\\w*\\b[^.,;]{0,40}\\b${LEFT_OUT}\\b`,
  'i',
);

const missingIn = (now: JsonRecord, before: JsonRecord, said: string): string[] =>
  Object.entries(before).flatMap(([name, value]) => {
    if (!Object.hasOwn(now, name)) return value === null || value === '' ? [] : name;
    const given = now[name];
    if (Array.isArray(value)) {
      const gone = goneFrom(value, given, said);
      return gone.length > 0 ? `more in ${name} (with yours ${JSON.stringify([...gone, given].flat())})` : [];
    }
    return isRecord(value) && isRecord(given) ? missingIn(given, value, said) : [];
  });

/**
 * Whoever was on a list, and is neither on the new one nor taken off by the person. "Liv gets a copy, too" makes many
 * models name only Liv. In a list of the same length something else may have been corrected.
 */
function goneFrom(before: readonly unknown[], now: unknown, said: string): unknown[] {
  const given = [now ?? []].flat();
  const isCut = given.length < before.length || addsSomething(said);
  if (given.length === 0 || !isCut) return [];
  return before.filter((one) => {
    const name = isRecord(one) ? Object.values(one)[0] : one;
    return typeof name === 'string' && !names(given, name) && !leavesOut(said, name);
  });
}

export const joinedArguments = (earlier: JsonRecord, later: JsonRecord): JsonRecord => ({
  ...earlier,
  ...Object.fromEntries(
    Object.entries(later).map(([name, value]) => {
      const before = earlier[name];
      return [name, isRecord(before) && isRecord(value) ? joinedArguments(before, value) : value];
    }),
  ),
});

const CHANGES =
  'add|archive|assign|book|cancel|clear|close|complete|create|delete|edit|insert|invite|make|mark|move|order|pay|post|publish|remove|rename|reply|save|send|set|share|submit|toggle|update|upload|write';
/**
 * Names of tools that find something, also behind a name of its app, such as "v2_list_tasks", but not
 * "shopping_list_add".
 */
export const FINDS = new RegExp(
  `^(?:(?!(?:.*[_-])?(?:${CHANGES})(?:[_-]|$))[a-z\\d]+[_-]){0,2}(?:list|get|search|find|read|show|fetch|view)(?:[_-]|(?=[A-Z])|$)`,
);

/**
 * The record that a call picks, when no call has read it. A review can only name what the app has told, and whatever
 * the request or the conversation has may stand for another one by now, or for none: "the lunch at 3" is not number 3.
 * Without `isTold` nobody has named it at all, or with `isOld` only the conversation, and the app can be asked. Other ids
 * are long, or words that the app explains. Without `isSurelyOne` it may be an amount, a name that the app takes there,
 * or within the arguments the number of a new record, such as a question of a form.
 */
export function unreadId({ tool, arguments: args = {} }: ReturnType<typeof callOf>, facts: AnyFacts) {
  const { tools, context, transcript, ...told } = facts;
  const calls = listOf(transcript as Unread<readonly ProviderTranscriptEntry[]>).map(membersOf);
  const onlyFinds = FINDS.test(tool.name);
  if (calls.length > 0 && onlyFinds) return undefined;
  const { localNow: _, plannerFeedback: _given, conversationMessages, ...rest } = membersOf(context);
  const isSaid = (id: string) => names(conversationMessages, id);
  const given = calls.map((call) => (call.approval ? call : call.result));
  const offered = listOf(tools).map(membersOf);
  const { inputSchema } = offered.find(({ name }) => name === tool.name) ?? {};
  const canFind = offered.some(({ name }) => name !== PROVIDER_EVIDENCE_TOOL && FINDS.test(textOf(name)));
  const { properties, $defs } = membersOf(inputSchema);
  const picks = pickedBy(tool.name, args, tools);
  const isName = ([member, id]: readonly [string, string]) =>
    canFind && !onlyFinds && ID.test(member) && /\p{L} \p{L}/u.test(id);
  const unread = Object.entries(args).flatMap(([argument, value]) =>
    idsIn(value, argument, picks)
      .filter(
        ([member, id]) =>
          SHORT_ID.test(id) ||
          /slug$/i.test(member) ||
          (LONG_ID.test(id) && isSaid(id)) ||
          isName([member, id]),
      )
      .filter(([, id]) => !names([given, membersOf(properties)[argument], $defs], id))
      .map((id) => {
        const isWithin = [value].flat().some(isRecord);
        const isSurelyOne = !isWithin && !isName(id) && (ID.test(id[0]) || NUMBER.test(id[0]));
        const isOld = canFind && !onlyFinds && !isWithin && !isName(id) && isSaid(id[1]);
        const isTold = !isName(id) && (names([told, rest], id[1]) || (!isOld && isSaid(id[1])));
        return { id, isWithin, isSurelyOne, isOld, isTold };
      }),
  );
  return unread.find(({ isTold }) => !isTold) ?? (onlyFinds ? undefined : unread[0]);
}

export const names = (data: unknown, id: string) =>
  new RegExp(`(?<!\\d)${RegExp.escape(id)}(?!\\d)`, 'i').test(JSON.stringify(data) ?? '');

/**
 * The call that tells what an id may stand for, such as list_tasks for complete_task, unless it was made already. A
 * number that the person wrote, or was told, is read by itself where the app can do that, as long lists come in pages.
 */
export function lookFor(
  [member, id]: readonly [name: string, id: string],
  { tool }: ReturnType<typeof callOf>,
  facts: AnyFacts,
) {
  const { tools, transcript, request, context } = facts;
  const own = member.replace(ID, '').replace(NUMBER, '');
  const kind = own || (wordsOf(tool.name).at(-1) ?? '').replace(/s$/, '');
  const isList = new RegExp(`^(?:(?:list|get|search|find)[_-]?(?:all[_-]?)?)?${pluralOf(kind)}$`, 'i');
  const readsOne = new RegExp(`^(?:get|read|show|fetch|view|find)[_-]?${RegExp.escape(kind)}$`, 'i');
  const { userRequest, conversationMessages } = membersOf(context);
  // "The lunch at 3" is not number 3.
  const isIn = (told: unknown) => /\d{3}/.test(id) && names(told, id);
  const isGiven = isIn([request, userRequest]);
  const calls = listOf(transcript).map(membersOf);
  const offered = listOf(tools).map((one) => {
    const { name, inputSchema, annotations } = membersOf(one);
    const needed = listOf(membersOf(inputSchema).required).map(textOf);
    return { name: textOf(name), needed, asksFirst: membersOf(annotations).readOnlyHint !== true };
  });
  const reader = offered.find(
    ({ name, needed }) =>
      (isGiven || isIn(conversationMessages)) &&
      readsOne.test(name) &&
      needed.length === 1 &&
      needed.some((argument) => ID.test(argument) || NUMBER.test(argument)) &&
      !calls.some((call) => call.tool === name && names(call.arguments, id)),
  );
  const list = offered.find(
    ({ name, needed }) =>
      isList.test(name) && needed.length === 0 && !calls.some((call) => call.tool === name),
  );
  const look = reader ?? list;
  // For a note beside a record the person's own number will do, where they would have to approve the look, too.
  const isMereNote = wordsOf(tool.name).some((word) => ADDS.test(word)) && !changesRecord(tool.name);
  if (!look || (look.asksFirst && isGiven && isMereNote)) return undefined;
  const args = Object.fromEntries(look.needed.map((argument) => [argument, id]));
  return callOf({ tool: look.name, arguments: args }, facts);
}

/**
 * The call that reads the record that a call changes, such as get_order for update_order, when the app has one that needs
 * no approval. Every argument that it needs is there, or it is the one id.
 */
export function readerOf({ tool, arguments: args = {} }: ReturnType<typeof callOf>, facts: AnyFacts) {
  const stemsOf = (name: string) => wordsOf(name).map((word) => word.replace(/s$/, ''));
  const own = stemsOf(tool.name);
  const picks = pickedBy(tool.name, args, facts.tools);
  const [id, ...more] = Object.entries(args).flatMap(([name, value]) => (picks(name) ? [value] : []));
  const readers = listOf(facts.tools)
    .map(membersOf)
    .filter(({ annotations }) => membersOf(annotations).readOnlyHint === true);
  for (const { name, inputSchema } of readers) {
    const { properties, required } = membersOf(inputSchema);
    const needed = (listOf(required).length > 0 ? listOf(required) : Object.keys(membersOf(properties))).map(
      textOf,
    );
    const given = needed.map(
      (member) =>
        args[member] ?? (needed.length === 1 && more.length === 0 && ID.test(member) ? id : undefined),
    );
    const words = stemsOf(textOf(name));
    const isReader =
      words.some((word) => READS.test(word)) && words.every((word) => READS.test(word) || own.includes(word));
    if (
      isReader &&
      needed.length > 0 &&
      given.every((value) => ['string', 'number'].includes(typeof value))
    ) {
      const look = Object.fromEntries(needed.map((member, at) => [member, given[at]]));
      return callOf({ tool: textOf(name), arguments: look }, facts);
    }
  }
  return undefined;
}
const READS = /^(?:fetch|get|read|retrieve|show|view)$/;

export const wordsOf = (name: string) => name.split(/[^a-zA-Z]+|(?=[A-Z])/).map((word) => word.toLowerCase());

const pluralOf = (noun: string) => `(?:${RegExp.escape(noun)}e?s|${RegExp.escape(noun.slice(0, -1))}ies)`;

/** A short id, also "INV-2026-119", but no date. */
const SHORT_ID = /^(?!\d{4}-\d\d-\d\d$)(?:[a-z]{0,4}[-_]?|[a-z]+[-_])\d+(?:[-/]\d+)*$/i;
/** A long id. Nobody makes up such a one, but the conversation may have several. */
const LONG_ID = /^(?=.*\d)(?=.*[a-z])[\w-]+$/i;
const ID = /(?:^|_)(?:[giu]|uu)?ids?$|Ids?$/;
/** What else apps call it. It may also be an amount. */
const NUMBER =
  /(?:^|_)(?:index|key|no|nr|num|number|ref|reference|slug)s?$|(?:Index|Key|No|Nr|Number|Ref|Slug)s?$/;
/** What is done to a record that is there already. */
const TO_RECORD =
  /^(?:archive|assign|cancel|change|check|close|complete|delete|done|edit|finish|mark|modify|move|patch|pin|refund|remove|rename|reopen|restore|ship|tick|toggle|trash|unpin|update)$/;
const changesRecord = (tool: string) => wordsOf(tool).some((word) => TO_RECORD.test(word));
/** What is put beside a record, which stays as it is. */
const ADDS = /^(?:add|append|attach|comment|log|note)$/;

/**
 * Which arguments of a call pick a record: "issue_number" in add_issue_comment and a mere "number" in delete_note, but
 * no "invoice_number" in create_invoice. Where the app lists orders, or calls it an id, a mere "order" is one, too.
 */
export function pickedBy(tool: string, args: JsonRecord, tools: unknown): (member: string) => boolean {
  const words = wordsOf(tool);
  const isToRecord = changesRecord(tool);
  const hasId = Object.keys(args).some((member) => ID.test(member));
  const offered = listOf(tools).map(membersOf);
  const { properties } = membersOf(offered.find(({ name }) => name === tool)?.inputSchema);
  const lists = offered
    .map(({ name }) => wordsOf(textOf(name)))
    .filter((called) => called.some((word) => FINDS.test(word)));
  return (member) => {
    if (ID.test(member)) return true;
    const own = wordsOf(member.replace(NUMBER, '')).join(' ').trim();
    if (!own) return NUMBER.test(member) && isToRecord && !hasId;
    if (!isToRecord && words.at(-1) === own) return false;
    if (NUMBER.test(member) && words.includes(own)) return true;
    const isListed = new RegExp(`\\b${pluralOf(own)}\\b`);
    const { description } = membersOf(membersOf(properties)[member]);
    return (
      !FINDS.test(tool) &&
      (/\bid(?:entifier)?\b/i.test(textOf(description)) ||
        lists.some((called) => isListed.test(called.join(' '))))
    );
  };
}

function idsIn(
  value: unknown,
  name: string,
  picks: (member: string) => boolean,
): [name: string, id: string][] {
  if (Array.isArray(value)) return value.flatMap((one) => idsIn(one, name, picks));
  if (isRecord(value)) return Object.entries(value).flatMap(([member, one]) => idsIn(one, member, picks));
  return picks(name) ? [[name, String(value)]] : [];
}

/** "mia@a.test, aiko@a.test and bo@a.test" are three, when the text is nothing else. */
const addressesIn = (text: string): string[] | undefined =>
  SEVERAL_ADDRESSES.test(text) ? (text.match(new RegExp(ADDRESS, 'gu')) ?? undefined) : undefined;
const SEVERAL_ADDRESSES = new RegExp(
  `^\\s*${ADDRESS}(?:(?:[,;&\\s]|(?<=\\s)(?:and|und)(?=\\s))+${ADDRESS})+\\s*$`,
  'u',
);

const FLAGS: Readonly<Record<string, boolean>> = { true: true, yes: true, false: false, no: false };

/**
 * Arguments with the types that the tool wants: "12.50" for a number, "Food" for "food" and null for nothing.
 */
function withTypes(args: JsonRecord, { properties, required, additionalProperties }: JsonRecord): JsonRecord {
  const members = Object.entries(args).flatMap(([name, value]): [string, unknown][] => {
    // It belongs beside the arguments, and the app would get it, or refuse it.
    const isOwn = !isRecord(properties) || additionalProperties || Object.hasOwn(properties, name);
    if (name === 'summary' && !isOwn) return [];
    const { type, enum: choices } = membersOf(membersOf(properties)[name]);
    if (value === null && type && ![type].flat().includes('null') && !listOf(required).includes(name))
      return [];
    if (type === 'array' && ['string', 'number'].includes(typeof value) && !/^\s*\[/.test(String(value)))
      return [[name, value === '' ? [] : (addressesIn(String(value)) ?? [value])]];
    if (typeof value !== 'string') return [[name, value]];
    if (type === 'boolean') return [[name, FLAGS[value.toLowerCase()] ?? value]];
    if (Array.isArray(choices)) {
      const meant = choiceIn({ enum: choices.map(String) }, value);
      return [[name, choices.find((choice) => String(choice) === meant) ?? value]];
    }
    const number = type === 'number' || type === 'integer' ? Number(value || Number.NaN) : Number.NaN;
    return [[name, Math.abs(number) <= Number.MAX_SAFE_INTEGER ? number : value]];
  });
  return Object.fromEntries(members);
}
