// Whom a mail, an invitation or an account is for.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { GuidedAction } from './actions.ts';
import type { StepInput } from './step-inputs.ts';

interface Step {
  readonly action: GuidedAction;
  readonly input?: StepInput | undefined;
}

/**
 * The first address that stands nowhere in what was told. Asked to write to Eva, small models make one up for her, such
 * as eva@example.com, and whoever has that would get the mail.
 */
export function madeUpAddress(people: readonly string[], told: unknown): string | undefined {
  // Whoever speaks says "eva at example dot com".
  const known = JSON.stringify(told)
    .toLowerCase()
    .replace(/\s+(?:dot|punkt|punto|point)\s+/g, '.')
    .replace(/\s+(?:at|ät|arroba|arobase|chiocciola)\s+/g, '@');
  return people.find((one) => one.includes('@') && !known.includes(one.trim().toLowerCase()));
}

export const peopleIn = ({ recipient, attendees, email }: StepInput): string[] =>
  [recipient ?? attendees ?? email].flat().flatMap((one) =>
    textOf(one)
      .split(/[,;]/)
      .map((name) => name.trim()),
  );

/** Whom a step is for by name alone. An earlier step may still find whoever is called "$steps.find.output". */
export const namesIn = (input: StepInput): string[] =>
  peopleIn(input).filter((one) => one && !/[@$<{[]|\.output\b|^(?:me|myself|user)$/i.test(one));

/** What tells of each action whom it is for. */
const FOR_WHOM: { readonly [Action in GuidedAction]?: keyof StepInput } = {
  send_email: 'recipient',
  send_calendar_invite: 'attendees',
  jira_user_invite: 'email',
  jira_user_remove: 'email',
  slack_user_invite: 'email',
  slack_user_remove: 'email',
  google_workspace_user_delete: 'email',
};

/** Whom a step is for though nobody has told the address: "Eva", or one that was made up for her. */
export function strangerIn({ action, input = {} }: Step, told: unknown): string | undefined {
  if (!FOR_WHOM[action]) return undefined;
  // An earlier step may find it, and the details of an invitation are read once more.
  const people = peopleIn(input).filter((one) => one && !/[$<{[]|\.output\b/.test(one));
  const name = action === 'send_email' ? people.find((one) => !one.includes('@')) : undefined;
  return name ?? madeUpAddress(people, told);
}

export function withoutStranger<Given extends Step>(step: Given, told: unknown): Given {
  const member = FOR_WHOM[step.action];
  if (!member || !strangerIn(step, told)) return step;
  const isKnown = (one: string) => one.includes('@') && !madeUpAddress([one], told);
  const known = peopleIn(step.input ?? {})
    .filter(isKnown)
    .join(', ');
  return { ...step, input: { ...step.input, [member]: known } };
}

/** The step for these people, if its action has a single place for them. */
export function withPeople<Given extends Step>(step: Given, people: readonly string[]): Given {
  const member = FOR_WHOM[step.action];
  return member ? { ...step, input: { ...step.input, [member]: people.join(', ') } } : step;
}

/** "Only Bob", "without her", "they can't come": whoever says so may want somebody left out. */
const OF_PEOPLE =
  /@|n['’]?t(?!\p{L})|(?<!\p{L})(?:s?he|him|hers?|his|they|them|who|all|both|every\p{L}*|nobody|only|just|not|without|except|but|instead|remove|drop|leave|take|skip|out|off|away|ihn|ihr|ihm|sie|er|alle|beide|niemand|nur|nicht|kein\p{L}*|ohne|außer|statt|raus|weg|il|elle|lui|sans|pas|seulement|sauf|sin|solo|sólo|excepto|senza|non|tranne|sem|só)(?!\p{L})/iu;

const TIME =
  '(?:\\d[\\d:.]*|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|half|noon|midnight|to(?:morrow|night)|\\p{L}+day|eins|zwei|drei|vier|fünf|sechs|sieben|acht|neun|zehn|elf|zwölf|halb|mittag|morgen|mittwoch|\\p{L}+tag)';
/** "At half past one, not one", "On Sunday instead" */
const OF_TIME = new RegExp(
  `(?<!\\p{L})(?:only|just|not|isn['’]?t|but|instead of|nur|nicht|statt) (?:(?:at|on|um|am) )?${TIME}(?!\\p{L})|(?<!\\p{L})${TIME}(?: ?[ap]m)? instead(?!\\p{L})`,
  'giu',
);

/** Whether a message may be about one of those for whom something is, by a word for them or by their name. */
export function speaksOfPeople(message: string, people: readonly string[]): boolean {
  const names = people.map((one) => one.split('@')[0]?.toLowerCase() ?? '');
  const words = message.toLowerCase().match(/\p{L}{3,}/gu) ?? [];
  return (
    OF_PEOPLE.test(message.replace(OF_TIME, '')) ||
    words.some((word) => names.some((name) => name.includes(word)))
  );
}

const NAMES = '((?:\\p{L}+(?:,\\s*|\\s+(?:and|or|und|oder)\\s+))*\\p{L}+)';
const LEFT_OUT = [
  // "Without Bob", "not to Ana and Bob", "instead of Ana", "remove Bob"
  `(?:without|not|except|instead of|statt|(?:leave|leaving) out|remove|drop|take off|uninvite|ohne|nicht|außer|entferne|streiche?)\\s+(?:(?:for|to|with|an|für|mit)\\s+)?${NAMES}`,
  `(?:leave|take|lass|nimm)\\s+${NAMES}(?:\\.\\p{L}+)*(?:@\\S+)?\\s+(?:out|off|weg|raus)(?!\\p{L})`,
  // Who "can't come at noon" may come at one.
  `${NAMES}\\s+(?:(?:can['’]?t|can ?not|won['’]?t)\\s+(?:come|make it|join|attend)|(?:kann|kommt)\\s+nicht)(?=\\s*(?:[.,;!]|$|(?:and|so|und|also)(?!\\p{L})))`,
].map((form) => new RegExp(`(?<!\\p{L})${form}`, 'giu'));

/** Whether a message names somebody as one who is to be left out. */
export const leavesOut = (message: string, person: string): boolean =>
  LEFT_OUT.flatMap((form) => [...message.matchAll(form)]).some(([, people = '']) => isNamed(people, person));

/** Whether a text has a name of theirs, or their address. That of somebody else may begin with the same name. */
export function isNamed(text: string, person: string): boolean {
  const address = person.toLowerCase();
  const names = address.split('@')[0]?.split(/[^\p{L}]+/u) ?? [];
  const said = text.toLowerCase();
  const words = said.replace(/\S+@\S+/g, '').match(/\p{L}{3,}/gu) ?? [];
  return said.includes(address) || words.some((word) => names.includes(word));
}

export function peopleOf(input: StepInput): string[] {
  const { attendees, recipient, messages, sheetRecipients, cc, bcc } = input;
  const mails = listOf(messages).map((one) => membersOf(one).recipient);
  const told = [attendees, recipient, cc, bcc, ...mails, sheetRecipients];
  return [...new Set(JSON.stringify(told).match(/[^\s"',;<>]+@[^\s"',;<>]+/g))];
}

/** Separate mails to all for whom they wait, when only some are changed: who was to get the same text still does. */
export function lettersToAll(now: StepInput, before: StepInput): StepInput[] {
  const letterTo = (input: StepInput, person = '') =>
    listOf(input.messages)
      .map((one): StepInput => membersOf(one))
      .find((one) => peopleOf(one).includes(person)) ?? input;
  // An address may begin with no name.
  const nameIn = (address: string) => /^\p{L}+/u.exec(address)?.[0] ?? address;
  const [reader = ''] = peopleOf(now);
  const changed = letterTo(now, reader);
  return peopleOf(before).map((recipient) => {
    const { subject, body } = letterTo(before, recipient);
    const own = peopleOf(now).includes(recipient) ? letterTo(now, recipient) : undefined;
    if (own) return { recipient, subject: own.subject || subject, body: own.body || body };
    // "Hi Ana" is "Hi Bob" to him.
    const name = nameIn(recipient).replace(/^./u, (first) => first.toUpperCase());
    const asToThem = (text: unknown) =>
      textOf(text).replace(
        new RegExp(`(?<!\\p{L})${RegExp.escape(nameIn(reader))}(?!\\p{L})`, 'giu'),
        () => name,
      );
    const isSame = asToThem(letterTo(before, reader).body) === body;
    return {
      recipient,
      subject: (isSame && asToThem(changed.subject)) || subject,
      body: (isSame && asToThem(changed.body)) || body,
    };
  });
}

export const ADDRESS = '[^\\s"\'’,;:<>()/]+@[^\\s"\'’,;:<>()/]*[^\\s"\'’,;:<>()/.!?]';

/**
 * A message that only tells the address that was asked for. Who gets it besides is then all that a model may
 * have to be reminded of.
 */
export const ONLY_ADDRESS = new RegExp(`^\\s*(?:it['’]?s\\s+|es ist\\s+)?${ADDRESS}[.!\\s]*$`, 'iu');

/** "cc eva@a.test and bo@a.test". Not at the beginning of a line: in a mail that is answered, "Cc: Eva" asks for nothing. */
const GETS_COPY = new RegExp(
  `(?<!\\p{L}|^[>*\\s]*)(?:b?cc|cop(?:y|ies)|kopie|copie|copia)(?!\\p{L})[^\\n@]{0,30}?(${ADDRESS}(?:(?:[,;&+ \\t]|and|und|et|y|e)+${ADDRESS})*)`,
  'gimu',
);

/** "eva@a.test gets a copy", "eva@a.test kriegt eine Kopie" */
const IS_TO_GET_COPY = new RegExp(
  `(${ADDRESS})[^\\n@.!?]{1,30}?(?<!\\p{L})(?:copy|kopie|copie|copia)(?!\\p{L})`,
  'giu',
);

/** "Eva gets a copy", "cc Eva": whose address is still to be asked for. In "tell him that he gets a copy" nobody is. */
const NAMED_FOR_COPY =
  /(?:(?:^|[,;.!]|(?<!\p{L})(?:and|und))[ \t]*(?=(?:my +)?\p{L}+[ \t]+(?:gets|should get|kriegt|bekommt)[ \t]+(?:a|eine)[ \t]+(?:copy|kopie)(?!\p{L}))|(?<=[^\n>*\s\d][ \t]*)(?<!\p{L})cc[ \t]+)(?!(?:me|myself|mir|mich)(?!\p{L}))((?:my +)?\p{L}{2,})(?!\p{L}|\S*@)/giu;

/** People who were to get a copy and are in no step. "Mail Kim, cc Eva" makes small models forget Eva. */
export function copiesInNoStep(steps: readonly Step[], { message }: AnyFacts): string[] {
  const planned = JSON.stringify(steps).toLowerCase();
  const isAddressed = steps.some(({ input = {} }) => peopleOf(input).length > 0);
  const told = [GETS_COPY, IS_TO_GET_COPY]
    .flatMap((form) => [...textOf(message).matchAll(form)])
    .map(([, addresses]) => addresses)
    .join(' ');
  const copies = new Set(told.match(new RegExp(ADDRESS, 'gu')));
  if (!isAddressed) return [];
  const readers = steps.flatMap(({ input = {} }) => peopleIn(input)).filter(Boolean);
  // Of two readers one may be Eva, by an address that doesn't tell.
  const names =
    readers.length > 1 ? [] : [...textOf(message).matchAll(NAMED_FOR_COPY)].map(([, name = '']) => name);
  return [
    ...[...copies].filter((one) => !planned.includes(one.toLowerCase())),
    ...names.filter((name) => !readers.join().toLowerCase().includes(name.toLowerCase())),
  ];
}
