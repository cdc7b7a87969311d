// Reads what a model wrote as the record that was asked for, whatever it did with names, places and wrappers.
import { Ajv, type ErrorObject, type ValidateFunction } from 'ajv';

import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { type Form, otherNames, readAs } from '../guides/form.ts';

export interface Fitted {
  readonly written: JsonRecord;
  readonly errors: readonly ErrorObject[];
}

/** The record in the form, if it has any member of it. It may be wrapped in another, or be one item of its list. */
export function fitForm(form: Form, record: JsonRecord): Fitted | undefined {
  const isKnown = isEmpty(record) || knows(form, record);
  const own = isKnown ? checkForm(form, record) : undefined;
  if (own?.errors.length === 0) return own;
  // Beside members of its own a record may quote one from a page.
  const names = Object.keys(record);
  const isCall = names.every((name) => DETAILS.test(name) || DEED.test(name));
  const isWrapper = !isKnown || isCall || names.length === 1;
  const inner = isWrapper ? Object.values(record).map(asJson).filter(isRecord) : [];
  const [reading, ...others] = inner
    .flatMap((one) => (isEmpty(one) ? [] : (fitForm(form, one) ?? [])))
    .filter(({ errors }) => errors.length === 0);
  if (reading && others.length === 0) return reading;
  const isBareCall = Object.entries(record).some(([name, value]) => DEED.test(name) && textOf(value));
  if (!own && form.properties?.tool && (callByName(form, record) || isBareCall))
    return checkForm(form, record);
  return own ?? fitList(form, [record]) ?? fitList(form, Object.values(record).find(Array.isArray));
}

/** A list for a form that has only one list of records, such as the steps of a plan. */
export function fitList(form: Form, items: readonly unknown[] = []): Fitted | undefined {
  const [name, item] = onlyList(form) ?? [];
  if (!name || !item) return undefined;
  // Several browser steps have a target each, as proofs do.
  const own = form.required?.filter((member) => !item.properties?.[member]) ?? [];
  const isItem = (one: unknown) =>
    isRecord(one) &&
    !own.some((member) => Object.hasOwn(one, member)) &&
    (knows(item, one) || hasDetails(item, one) || callByName(item, one) !== undefined);
  return items.some(isItem) ? checkForm(form, { [name]: items }) : undefined;
}

/** The name of the form's list of records and the form of one, if there is only one such list. */
function onlyList({ properties = {} }: Form): [string, Form] | undefined {
  const lists = Object.entries(properties).flatMap(([name, { items }]): [string, Form][] =>
    items?.properties ? [[name, items]] : [],
  );
  return lists.length === 1 ? lists[0] : undefined;
}

const hasDetails = (form: Form, record: JsonRecord) =>
  restOf(form) !== undefined && Object.keys(record).some((name) => DETAILS.test(name));

/** Finds the steps of a plan also where they are called "plan" or "actions". */
function takeList(form: Form, written: Map<string, unknown>, others: Map<string, unknown>): void {
  const [name = '', item] = onlyList(form) ?? [];
  // Beside an action a list is one of its details.
  if (!item?.required?.length || restOf(form) || listOf(written.get(name)).length > 0) return;
  const isWhole = (one: JsonRecord) => {
    const names = Object.keys(one).map((key) => nameIn(item, key));
    return item.required?.every((member) => names.includes(member));
  };
  const isItem = (one: unknown) => isRecord(one) && (isWhole(one) || hasDetails(item, one));
  const meant = [...others].find(([, value]) => {
    const items = listOf(asJson(value));
    return items.length > 0 && items.every(isItem);
  });
  if (meant) {
    written.set(name, meant[1]);
    others.delete(meant[0]);
  } else if (isAction(item, Object.fromEntries(others))) {
    written.set(name, [Object.fromEntries(others)]);
    others.clear();
  }
}

/** Whether what stands beside an answer is a single step. "none" and "reply", with nothing to do it with, are none. */
function isAction(form: Form, beside: JsonRecord): boolean {
  const rest = restOf(form);
  if (!rest || isEmpty(beside)) return false;
  const { written, errors } = checkForm(form, beside);
  return errors.length === 0 || (textOf(written.action) !== '' && !isEmpty(membersOf(written[rest])));
}

const validators = new WeakMap<Form, ValidateFunction>();

export function checkForm(form: Form, record: JsonRecord): Fitted {
  // Forms are made for single questions too, and one compiler for all would keep them for good.
  const validate =
    validators.get(form) ??
    new Ajv({
      allErrors: true,
      coerceTypes: true,
      meta: false,
      strict: false,
      validateSchema: false,
    }).compile(form);
  validators.set(form, validate);
  const written = fitRecord(form, record);
  return { written, errors: validate(written) ? [] : (validate.errors ?? []) };
}

/** What is wrong, in words for the model. */
export function describeErrors(errors: readonly ErrorObject[]): string {
  const sentences = errors.slice(0, 6).map(({ instancePath, message, params }) => {
    const place =
      instancePath
        .slice(1)
        .replace(/\/(\d+)/g, '[$1]')
        .replaceAll('/', '.') || 'The object';
    const allowed = listOf(params.allowedValues).map((value) => JSON.stringify(value));
    return `${place} ${allowed.length > 0 ? `must be one of ${allowed.join(', ')}` : message}.`;
  });
  return sentences.join(' ');
}

/** Names and choices are the same whatever their case, and whether "_", "-" or a blank is in them. */
const fold = (name: string) => name.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '');
/** Words for "nothing", also as "(none)", "No question needed." or "N/A (can be done)". */
const NOTHING =
  /^[^\p{L}\p{N}]*(?:null|false|undefined|na|n\/a\b.*|(?:not?|none|nothing)(?: \p{L}+)?(?: is| are)?(?: needed| required| necessary| applicable)|no(?:ne|thing| questions?| reasons?)?)?[^\p{L}\p{N}]*$/iu;

export const saysNothing = (text: string) => NOTHING.test(text);

/**
 * Whether a value stands for nothing. Models fill in every member that they are shown. In free text even "No"
 * may be what is meant.
 */
function isNothing(form: Form, value: unknown, isRequired = false): boolean {
  if (value === null) return true;
  // What must be a text may be "false", as the value of a check box.
  if (value === false) return form.type !== 'boolean' && !isRequired;
  if (typeof value === 'object' && isEmpty(value as JsonRecord)) {
    return form.type !== (Array.isArray(value) ? 'array' : 'object');
  }
  if (typeof value !== 'string' || choiceIn(form, value) !== undefined) return false;
  if (form[readAs] === 'guess') return form.type === 'string' || !/\d/.test(value);
  if (!saysNothing(value)) return false;
  if (form.type === 'boolean') return !Object.hasOwn(FLAGS, fold(value));
  return form.type !== 'string' || form.enum !== undefined || form[readAs] === 'remark';
}

const FLAGS: Readonly<Record<string, boolean>> = {
  yes: true,
  true: true,
  ja: true,
  no: false,
  false: false,
  nein: false,
};

/** The choice that is meant. "complete" and "completed" are the same word, and so are "navigate" and "navigation". */
export function choiceIn(
  { enum: choices = [], [otherNames]: synonyms = {} }: Pick<Form, 'enum' | typeof otherNames>,
  written: string,
): string | undefined {
  const stem = (word: string) => fold(word).replace(/(?:ed|es?|ion|ing|(?<!s)s)$/, '');
  return (
    // Of a key, "T" and "t" are two.
    choices.find((choice) => choice === written) ??
    choices.find((choice) => fold(choice) === fold(written)) ??
    choices.find((choice) => stem(choice) === stem(written) && stem(written) !== '') ??
    choices.find((choice) => synonyms[choice]?.some((word) => stem(word) === stem(written)))
  );
}

export function nameIn({ properties = {} }: Form, written: string): string | undefined {
  if (Object.hasOwn(properties, written)) return written;
  return Object.keys(properties).find((name) => fold(name) === fold(written));
}

const isEmpty = (record: JsonRecord) => Object.keys(record).length === 0;
/** A single member by another name, such as an answer, may stand for more than this form. */
function knows(form: Form, record: JsonRecord): boolean {
  const names = Object.keys(record);
  const others = new Set(Object.values(form[otherNames] ?? {}).flat());
  return (
    names.some((name) => nameIn(form, name) !== undefined) ||
    names.filter((name) => others.has(fold(name))).length > 1
  );
}

/** A list or record that was written as a text. */
function asJson(value: unknown): unknown {
  const parsed = typeof value === 'string' && /^\s*[[{]/.test(value) ? parseJson(value) : undefined;
  return parsed ?? value;
}

/** The member of which a bare word is one of the choices: "direct_answer" for a whole step. */
const chooses = ({ properties = {} }: Form, written: string): string | undefined =>
  Object.keys(properties).find((name) => properties[name]?.enum?.includes(written));

function fitMember(form: Form, value: unknown): unknown {
  if (form.items) return fitItems(form.items, asJson(value));
  if (form.type === 'object') {
    const name = typeof value === 'string' && (marked(form, 'reference') ?? chooses(form, value));
    const record = name ? { [name]: value } : asJson(value);
    return isRecord(record) ? fitRecord(form, record) : value;
  }
  // A share is often told in percent.
  const percent = form.maximum === 1 ? Number.parseFloat(String(value)) : 0;
  if (percent > 1 && percent <= 100) return percent / 100;
  if (form.type === 'string' && isRecord(value)) return onlyText(value) ?? value;
  // Several quotes where one is asked for. An address or a name, which others use, is never two.
  if (form[readAs] === 'thought' && Array.isArray(value)) return value.join('\n');
  if (typeof value !== 'string') return value;
  if (form.enum)
    return choiceIn(form, value) ?? beginningOf(form, value) ?? ((DONE.test(value) && endOf(form)) || value);
  return form.type === 'boolean' ? (FLAGS[fold(value)] ?? value) : value;
}

/** "60 minutes", "1 hour", "1.5 h" */
export function inMinutes(told: unknown): unknown {
  const [, hours, minutes] =
    /^\s*(?:([\d.]+)\s*(?:h|hours?|hrs?|stunden?|heures?|horas?|ore|ora)(?!\w))?\s*(?:([\d.]+)\s*(?:m|min\w*)?)?\.?\s*$/i.exec(
      String(told),
    ) ?? [];
  return hours || minutes ? Math.round(Number(hours ?? 0) * 60 + Number(minutes ?? 0)) : told;
}

/** "continue" for "continue_pending". Of a long list that stands elsewhere, such as that of all actions, a part says less. */
function beginningOf({ enum: choices = [], title }: Form, written: string): string | undefined {
  const meant = choices.filter(
    (choice) => fold(written).length > 2 && fold(choice).startsWith(fold(written)),
  );
  return meant.length === 1 && !title ? meant[0] : undefined;
}

/** How models say that a task is at its end. */
const DONE = /^(?:done|finished|succe\w+|ok(?:ay)?|final\w*|answer\w*)$/i;
const endOf = (form: Partial<Form>) =>
  form[readAs] === 'status' ? form.enum?.find((choice) => choice.startsWith('complete')) : undefined;

/** A text that was put into a record of its own, such as `{"text": "…"}`. */
function onlyText(record: JsonRecord): string | undefined {
  const [text, ...others] = Object.values(record);
  return typeof text === 'string' && others.length === 0 ? text : undefined;
}

function fitItems(form: Form, value: unknown): unknown[] {
  return [value].flat().flatMap((item) => (isNothing(form, item) ? [] : [fitMember(form, item)]));
}

function fitRecord(form: Form, value: unknown): JsonRecord {
  const record = value as JsonRecord;
  const { properties, required = [] } = form;
  if (!properties) return record;
  const written = new Map<string, unknown>();
  const others = new Map<string, unknown>();
  for (const [name, member] of Object.entries(record)) {
    const known = nameIn(form, name);
    if (known === undefined) others.set(name, member);
    else if (isNothing(properties[known] as Form, member, required.includes(known))) continue;
    else if (known === name || !Object.hasOwn(record, known)) written.set(known, member);
  }
  takeList(form, written, others);
  takeCallByName(form, written, others);
  takeCall(form, written, others);
  takeOtherNames(form, written, others);
  takeRest(form, written, others);
  takeEnd(form, written);
  keepTool(form, written);
  const target = marked(form, 'reference');
  if (target && others.has('ref') && !written.has(target)) written.set(target, others.get('ref'));
  const members = [...written].map(([name, member]) => [
    name,
    fitMember(properties[name] as Form, name.endsWith('Minutes') ? inMinutes(member) : member),
  ]);
  const missing = required.filter((name) => !written.has(name));
  const empty = missing.flatMap((name): [string, unknown][] => {
    // An empty list is often left out.
    if (properties[name]?.items) return [[name, []]];
    return properties[name]?.[readAs] === 'thought' ? [[name, '']] : [];
  });
  return inOwnPlaces(form, Object.fromEntries([...members, ...empty]), Object.fromEntries(others));
}

/**
 * The plan with its choices and flags where they belong. Many models put one into a step, where it would count as a detail
 * of the action, or one of their only step beside it.
 */
function inOwnPlaces(form: Form, plan: JsonRecord, beside: JsonRecord): JsonRecord {
  const [name = '', item] = onlyList(form) ?? [];
  const open = item && restOf(item);
  const steps = listOf(plan[name]).filter(isRecord);
  if (!open || steps.length === 0) return plan;
  const ofPlan = misplaced(form, item, plan, ...steps.map((step) => membersOf(step[open])));
  const [only = {}, ...others] = steps;
  const ofStep = others.length === 0 ? misplaced(item, form, only, beside) : {};
  if (isEmpty(ofPlan) && isEmpty(ofStep)) return plan;
  const isOfPlan = (key: string) => Object.hasOwn(ofPlan, nameIn(form, key) ?? '');
  const withoutThem = (details: unknown) =>
    Object.fromEntries(Object.entries(membersOf(details)).filter(([key]) => !isOfPlan(key)));
  const cleared = steps.map((step) => ({
    ...step,
    ...ofStep,
    ...(step[open] !== undefined && { [open]: withoutThem(step[open]) }),
  }));
  return { ...plan, ...ofPlan, [name]: cleared };
}

/**
 * Finds members that were written in the wrong record: choices and flags that one lacks and that were written
 * in these others, which can't have them.
 */
function misplaced(
  form: Form,
  other: Form,
  record: JsonRecord,
  ...places: readonly JsonRecord[]
): JsonRecord {
  const lacking = Object.entries(form.properties ?? {}).filter(
    ([name, { type, enum: choices, items }]) =>
      (type === 'boolean' || choices || items?.enum) &&
      !Object.hasOwn(record, name) &&
      !Object.hasOwn(other.properties ?? {}, name),
  );
  const found = lacking.flatMap(([name, member]) => {
    const alone: Form = { type: 'object', properties: { [name]: member } };
    const told = places.flatMap((place) => {
      const key = Object.keys(place).find((one) => nameIn(alone, one) !== undefined);
      if (key === undefined) return [];
      const { written, errors } = checkForm(alone, { [key]: place[key] });
      return errors.length === 0 && Object.hasOwn(written, name) ? [written[name]].flat() : [];
    });
    const [one, ...more] = new Set(told);
    // What they say differently, nobody can tell.
    if (one === undefined || (more.length > 0 && !member.items)) return [];
    return [[name, member.items ? [one, ...more] : one]];
  });
  return Object.fromEntries(found);
}

/** Other names for the details of an action. */
const DETAILS = /^(?:inputs?|arg(?:ument)?s|param(?:eter)?s)$/i;
const DEED = /^(?:action|tool|name|function|type|(?:tool|function)_?call)$/i;
/** What models say about an action. It is taken for a detail only where there are no others, and thoughts never. */
const COMMENT = /^(?:description|summary|title|name|label|type|status|notes?|comments?)$/i;
const THOUGHT = /^(?:thoughts?|thinking|reason(?:ing)?|explanation|confidence)$/i;

/** The member into which everything belongs that stands beside an action. */
export const restOf = (form: Form) => marked(form, 'rest');

const marked = ({ properties = {} }: Form, mark: Form[typeof readAs]) =>
  Object.keys(properties).find((name) => properties[name]?.[readAs] === mark);

/** What models put around a whole reply. */
const WRAPPER = /^(?:reply|response|answer|result|output|data|json|object|plan|steps?)$/i;

/** The member that is called like the action itself, as lists of tools have it: `{"open_url": {"url": "…"}}`. */
function callByName(form: Form, record: JsonRecord): string | undefined {
  const { action, tool } = form.properties ?? {};
  if (!restOf(form) || !(action || tool)) return undefined;
  const isCall = ([name, value]: [string, unknown]) => {
    if (action) return choiceIn(action, name) !== undefined;
    const isOther = [DETAILS, DEED, COMMENT, THOUGHT, WRAPPER].some((pattern) => pattern.test(name));
    return !isOther && nameIn(form, name) === undefined && isRecord(asJson(value));
  };
  const [call, ...others] = Object.entries(record).filter(isCall);
  return others.length === 0 ? call?.[0] : undefined;
}

function takeCallByName(form: Form, written: Map<string, unknown>, others: Map<string, unknown>): void {
  const deed = form.properties?.action ? 'action' : 'tool';
  const isNamed = written.has(deed) || written.has(restOf(form) ?? '');
  const isToldBeside = [...others].some(([name, value]) => DEED.test(name) && value);
  const name = isNamed || isToldBeside ? undefined : callByName(form, Object.fromEntries(others));
  if (name === undefined) return;
  const inside = others.get(name);
  written.set(deed, name);
  others.delete(name);
  // Else it is a mark that the action is meant, as in `{"pause_music": true}`.
  if (inside && inside !== true) written.set(restOf(form) ?? '', inside);
}

/** Takes a call out of the record that some models put it into: `{"status": "action", "action": {"tool": …}}`. */
function takeCall(form: Form, written: Map<string, unknown>, others: Map<string, unknown>): void {
  if (!restOf(form) || !form.properties?.tool) return;
  if (isRecord(written.get('tool'))) {
    others.set('tool', written.get('tool'));
    written.delete('tool');
  }
  if (written.has('tool')) return;
  const [name = '', call] = [...others].find(([key, value]) => DEED.test(key) && isRecord(value)) ?? [];
  if (!isRecord(call) || !Object.entries(call).some(([key, value]) => DEED.test(key) && textOf(value)))
    return;
  others.delete(name);
  for (const [key, value] of Object.entries(call)) {
    const known = nameIn(form, key);
    if (known === undefined) others.set(key, value);
    else if (!written.has(known)) written.set(known, value);
  }
}

/**
 * Takes over members with other names. What stands beside a call may be one of its details, whatever it is
 * called.
 */
function takeOtherNames(form: Form, written: Map<string, unknown>, others: Map<string, unknown>): void {
  if (restOf(form) && (written.has('tool') || [...others.keys()].some((name) => DEED.test(name)))) return;
  for (const [name, names] of Object.entries(form[otherNames] ?? {})) {
    // What a tool is offered with may lack one.
    if (!form.properties?.[name]) continue;
    const parts = names
      .map((both) =>
        both.split(' ').flatMap((part) => [...others.keys()].find((key) => fold(key) === part) ?? []),
      )
      .find((keys) => keys.length > 1);
    if (parts && !written.get(name)) {
      written.set(name, parts.map((key) => textOf(others.get(key))).join('T'));
      for (const key of parts) others.delete(key);
    }
    const other = [...others.keys()].find((key) => names.includes(fold(key)));
    if (other === undefined || (written.get(name) ?? '') !== '') continue;
    written.set(name, others.get(other));
    others.delete(other);
  }
}

/** Puts what stands beside an action where it belongs. */
function takeRest(form: Form, written: Map<string, unknown>, others: Map<string, unknown>): void {
  const { properties = {}, required = [] } = form;
  const open = restOf(form);
  if (!open) return;
  const named = [...others].find(([name, value]) => DETAILS.test(name) && isRecord(asJson(value)));
  if (named) others.delete(named[0]);
  const told = asJson(written.get(open) ?? named?.[1] ?? {});
  // What an action works with is often a single text.
  const given = typeof told === 'string' && !/^\s*[[{]/.test(told) ? { text: told } : told;
  if (!isRecord(given)) return;
  const isTold = !isEmpty(given);

  const deed = ['action', 'tool'].find((name) => properties[name] && !textOf(written.get(name)));
  const called = [...others].find(([name, value]) => {
    const isChoice = properties[deed ?? '']?.enum?.some((choice) => fold(choice) === fold(textOf(value)));
    const isCall = deed === 'tool' && /^action$/i.test(name);
    return DEED.test(name) && textOf(value) && (isChoice || isTold || isCall);
  });
  if (deed && called) {
    written.set(deed, called[1]);
    others.delete(called[0]);
  }
  // Whoever names a tool means to use it, unless that is the reply itself.
  const status = marked(form, 'status');
  const choices: Partial<Form> = properties[status ?? ''] ?? {};
  // Beside a bare call it is one of its details, as in `{"tool": "list_tasks", "status": "open"}`.
  const state = textOf(written.get(status ?? ''));
  // `{"status": "browser_click", "arguments": {…}}`, or with what it works with beside it
  const isNamed = isTold || (others.size > 0 && /\w_\w/.test(state));
  const isTool = properties.tool && !written.has('tool') && isNamed && !choiceIn(choices, state);
  if (isTool && state && fitMember(choices as Form, state) === state) written.set('tool', state);
  if (status && state && textOf(written.get('tool')) && !choiceIn(choices, state)) {
    if (!isTold && written.get('tool') !== state) others.set(status, state);
    written.delete(status);
  }
  if (
    status &&
    !written.has(status) &&
    textOf(written.get('tool')) &&
    !choiceIn(choices, textOf(given[status]))
  ) {
    written.set(status, choices.enum?.[0]);
  }
  const rest = [...others].filter(
    ([name, value]) => value !== null && !THOUGHT.test(name) && !(isTold && COMMENT.test(name)),
  );
  if (isTold || rest.length > 0 || required.includes(open))
    written.set(open, { ...Object.fromEntries(rest), ...given });
}

/** Makes a tool the detail of its action, where it was named in place of that. */
function keepTool({ properties = {}, ...form }: Form, written: Map<string, unknown>): void {
  const open = restOf({ ...form, properties });
  const { enum: choices, [otherNames]: tools } = properties.action ?? {};
  const tool = textOf(written.get('action'));
  if (!open || !choices || !tools || !tool || choiceIn({ enum: choices }, tool)) return;
  if (choiceIn({ enum: choices, [otherNames]: tools }, tool))
    written.set(open, { ...membersOf(asJson(written.get(open))), tool });
}

/** Adds that the task is at its end, for whoever only tells something, and asks nothing. */
function takeEnd(form: Form, written: Map<string, unknown>): void {
  const status = marked(form, 'status');
  const end = endOf(form.properties?.[status ?? ''] ?? {});
  if (!status || !end || written.has(status) || written.has('tool')) return;
  const said = textOf(written.get('message') ?? written.get('assistant_message')).trim();
  if (said && !/[?？؟]$/.test(said)) written.set(status, end);
}
