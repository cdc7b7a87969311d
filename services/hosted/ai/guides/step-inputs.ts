// What each step of a plan works with, however the model named it.

import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { isTimeZoneName } from '#shared/time-zone.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { inMinutes, saysNothing } from '../model/fit-form.ts';
import { UnfitReply } from './guide.ts';

/** What a step is told, with what models write there though no action has it. */
export type StepInput = TaskInputs & {
  readonly changes?: unknown;
  readonly location?: unknown;
  readonly endsAt?: unknown;
  readonly cc?: unknown;
  readonly bcc?: unknown;
};

/** A step of a plan as the model has written it. */
export interface WrittenStep {
  readonly id?: string;
  readonly action: string;
  readonly input?: StepInput;
  readonly needs?: readonly string[];
}

type InputName = keyof StepInput;
type OtherNames = { readonly [Name in InputName]?: readonly string[] };

/** The member with what a step publishes or puts into an app: a text, or a record with its title. */
export const SOURCE = 'source' satisfies InputName;

export const INVITE_NAMES = {
  title: ['summary', 'subject', 'name'],
  attendees: [
    ...['guests', 'participants', 'invitees', 'recipients', 'emails', 'to'],
    ...['attendee', 'guest', 'participant'],
  ],
  startsAt: [
    ...['start', 'starttime', 'startdate', 'startdatetime', 'datetime', 'when'],
    ...['date time', 'day time', 'startdate starttime'],
  ],
  endsAt: ['end', 'endtime', 'enddate', 'enddatetime', 'until'],
  durationMinutes: ['duration', 'minutes'],
  addGoogleMeet: [
    ...['meet', 'googlemeet', 'meetlink', 'googlemeetlink', 'addmeetlink', 'addmeet', 'hangout'],
    ...['videocall', 'videoconference', 'conference', 'conferencedata'],
  ],
  location: ['place', 'venue', 'where', 'address'],
} satisfies OtherNames;

const TOLD_WORK: OtherNames = {
  description: ['prompt', 'text', 'content', 'request', 'instructions', 'task', 'query'],
};

/** What models call the members of an input. One that is a single text is called "text". */
const OTHER_NAMES: Readonly<Record<string, OtherNames>> = {
  direct_answer: TOLD_WORK,
  generate_image: TOLD_WORK,
  edit_google_doc: TOLD_WORK,
  workspace_agent: TOLD_WORK,
  run_codex_task: TOLD_WORK,
  play_music: { music_query: ['text', 'query', 'song', 'title'] },
  create_workspace_file: {
    path: ['filename', 'file', 'filepath', 'name'],
    content: ['text', 'contents', 'body', 'message'],
  },
  send_email: {
    recipient: ['to', 'email', 'address', 'recipients', 'recipientemail', 'emails', 'addresses'],
    subject: ['title'],
    body: ['text', 'content', 'message'],
  },
  send_email_batch: { messages: ['emails', 'mails'] },
  open_url: { url_or_query: ['url', 'query', 'address', 'link', 'text'] },
  sandboxed_browser_steps: {
    url_or_query: ['url', 'query', 'address', 'link'],
    description: ['task', 'goal', 'instructions', 'text'],
  },
  get_current_time: { timeZone: ['zone', 'tz', 'text', 'place', 'city', 'location'] },
  get_calendar_meetings: { dayOffset: ['day', 'date', 'offset', 'when', 'text'] },
  send_calendar_invite: INVITE_NAMES,
} satisfies Partial<Record<ActionId, OtherNames>>;

const fold = (name: string) => name.toLowerCase().replace(/[^a-z]/g, '');
/** What models put before a name: "email_body", "newSubject", "event_title". */
const KIND = /^(?:new|updated|changed|e?mail|event|meeting|invite|file)(?=.{2})/;

const FLAGS: ReadonlySet<string> = new Set<InputName>([
  'sends',
  'changes',
  'visual',
  'overwrite',
  'addGoogleMeet',
]);
/** Members in which "None" may be what is meant: a text of the person's, and a name. */
const OWN_WORDS = /^(?:texts?|contents?|body|message|subject|title|summary|name|project|musicquery|command)$/;
const ADDRESS = /^(?:urlorquery|url|query|address|link)$/;
const OPEN_PAGE = /^\W*(?:(?:the|this|current|currently|open|active)\s+)+(?:web\s?)?(?:page|tab|site)\W*$/i;

/**
 * Whether a member says nothing. Small models fill in every one, and an address without anything in it would
 * be searched for.
 */
function isLeftOut(name: string, value: unknown): boolean {
  if (value === null) return true;
  // The agent's own folder is called ".".
  if (typeof value !== 'string' || value.trim() === '.' || OWN_WORDS.test(name)) return false;
  return saysNothing(value) || (ADDRESS.test(name) && OPEN_PAGE.test(value));
}

/** Whether a flag says no. */
const isNo = (name: string, value: unknown) => FLAGS.has(name) && /^(?:no|false)$/i.test(String(value));

/**
 * The inputs of a step. They may stand in a record of their own, such as `{"email": {"body": "…"}}`. A source
 * is one itself.
 */
function unwrapped(input: StepInput): JsonRecord {
  const [[name, inner] = ['', undefined], ...others] = Object.entries(input);
  return others.length === 0 && name !== SOURCE && isRecord(inner) ? inner : input;
}

/** The step with the members of its input as the application calls them, without those that say nothing. */
export function withKnownNames<Step extends WrittenStep>(step: Step, today = ''): Step {
  if (!step.input) return step;
  const input = Object.fromEntries(
    Object.entries(unwrapped(step.input))
      .filter(([name, value]) => isNo(name, value) || !isLeftOut(fold(name), value))
      .map(([name, value]) => [name, FLAGS.has(name) ? /^(?:true|yes|ja)$/i.test(String(value)) : value]),
  );
  for (const [name, others] of Object.entries(OTHER_NAMES[step.action] ?? {})) {
    const names = [fold(name), ...others];
    const isCalled = (key: string) => names.includes(key) || names.includes(key.replace(KIND, ''));
    const other = Object.keys(input).find((key) => isCalled(fold(key)));
    if (Object.hasOwn(input, name) || other === undefined) continue;
    input[name] = input[other];
    delete input[other];
  }
  return { ...step, input: { ...input, ...READ_AS[step.action]?.(input, today) } };
}

/**
 * Corrects inputs by their action: what an application would refuse or take for something else, and yet says
 * plainly what is meant.
 */
const READ_AS: Readonly<Record<string, (input: StepInput, today: string) => StepInput>> = {
  get_current_time: ({ timeZone }) => (timeZone ? { timeZone: timeZoneOf(String(timeZone)) } : {}),
  get_calendar_meetings: ({ scope, dayOffset }, today) => {
    const day =
      dayOffset ?? ([...Object.keys(DAYS), ...WEEKDAYS].includes(fold(String(scope))) ? scope : undefined);
    if (day === undefined) return {};
    return { scope: scope === 'next' ? scope : 'day', dayOffset: daysAfter(today, String(day)) };
  },
  create_workspace_file: ({ content }) => (isLines(content) ? { content: content.join('\n') } : {}),
  send_email({ subject, body, recipient, cc, bcc }) {
    // Each of them gets a mail of their own.
    const people = [recipient, cc, bcc]
      .flat()
      .flatMap((one) => textOf(one).split(/[,;]/))
      .map((one) => one.replace(/^.*<(\S+@\S+)>\s*$/, '$1').trim())
      .filter(Boolean);
    const text = isLines(body) ? body.join('\n') : body;
    // The application takes this line off the letter.
    const [, above] = (typeof text === 'string' && !subject && SUBJECT_LINE.exec(text)) || [];
    return {
      body: text,
      // Kept beside them, a copy would come back after the person has said no to it.
      ...(Boolean(recipient) &&
        people.length > 0 && { recipient: [...new Set(people)].join(', '), cc: undefined, bcc: undefined }),
      ...(above && { subject: above.trim() }),
    };
  },
  send_email_batch({ messages }) {
    const mails = listOf(messages).map((one) => ({ action: 'send_email', input: membersOf(one) }));
    return mails.length > 0 ? { messages: mails.map((mail) => withKnownNames(mail).input) } : {};
  },
  // Joins the day and the hour of an invitation. With one of them alone the application asks for the rest to
  // be read from the conversation.
  send_calendar_invite({ startsAt, durationMinutes, addGoogleMeet, location, ...others }) {
    const parts = ['date', 'time'].map((name) =>
      Object.entries(others).filter(([key]) => fold(key).replace(KIND, '') === name),
    );
    const [date, time] = parts.map(([part]) => part?.[1]);
    const start = textOf(startsAt).trim();
    // The start may be only what the other one lacks.
    const isHour = /^T?\d\d?(?::\d\d|\s*[ap]m)/i.test(start);
    const isDay = /^\d{4}-\d\d-\d\d$/.test(start);
    const told = [isDay ? start : date, isHour ? start.replace(/^T/i, '') : time].filter(Boolean).join('T');
    return {
      // Kept beside the start, they would still tell the old one when that is changed.
      ...Object.fromEntries(parts.flat().map(([key]) => [key, undefined])),
      ...withCall(addGoogleMeet, location),
      ...(durationMinutes !== undefined && { durationMinutes: inMinutes(durationMinutes) }),
      ...((!startsAt || isHour || isDay) && told && { startsAt: told }),
    };
  },
} satisfies Partial<Record<ActionId, (input: StepInput, today: string) => StepInput>>;

/** All that these actions work with, beside what is told of every step. */
const MEMBERS: Readonly<Record<string, readonly string[]>> = {
  // The members of a mail. That no file goes with it is said elsewhere.
  send_email: ['recipient', 'subject', 'body', 'cc', 'bcc', 'attachment', 'attachments'],
  send_calendar_invite: [
    ...['title', 'attendees', 'startsAt', 'timeZone', 'durationMinutes', 'addGoogleMeet', 'location'],
    'content',
  ],
  create_workspace_file: ['path', 'content', 'overwrite'],
  create_jira_issue: ['project', 'summary', 'issueType', 'url_or_query'],
} satisfies Partial<Record<ActionId, readonly string[]>>;
/** What says nothing that such a step could lose. */
const OF_EVERY_STEP =
  /^(?:action|id|needs|service|description|source|sends|changes|visual|reason|thought|type|format|encoding|language|from|sender|organizer|name|recipientname)$/;

/** What a model has written for a step that nobody would read, such as when a mail is to go out. */
export function unreadIn({ action, input = {} }: WrittenStep, waiting: TaskInputs = {}): string[] {
  const known = MEMBERS[action]?.map(fold);
  if (!known) return [];
  return Object.entries(input).flatMap(([name, value]) => {
    const called = fold(name).replace(KIND, '');
    const isRead = known.includes(called) || known.includes(fold(name)) || OF_EVERY_STEP.test(called);
    return isRead || Object.hasOwn(waiting, name) || saysNothing(textOf(value)) ? [] : name;
  });
}

/**
 * The place and the call of an invitation. "Google Meet" may be written as the place, and another service as
 * the call.
 */
function withCall(call: unknown, place: unknown): StepInput {
  const isMeet = (one: unknown) => /^(?:(?:on|via) )?google ?meet$/i.test(textOf(one).trim());
  if (isMeet(place)) return { addGoogleMeet: true, location: undefined };
  if (call === undefined || typeof call === 'boolean') return {};
  const isOther = typeof call === 'string' && !isMeet(call) && !/^(?:true|yes|ja|meet)$|\/meet\./i.test(call);
  return isOther ? { addGoogleMeet: undefined, location: place || call } : { addGoogleMeet: true };
}

const SUBJECT_LINE =
  /^(?:.*\n)?[\s*_#]*(?:subject|betreff|objet|asunto|oggetto|件名)[*_]*\s*[:：][*_]*(.+?)[*_]*\n/i;

const isLines = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((line) => typeof line === 'string');

const DAYS: Readonly<Record<string, number>> = { today: 0, tomorrow: 1 };
const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * How many days after today a day is. One that is left out without a word would have another one told in its
 * place.
 */
function daysAfter(today: string, day: string): number {
  const now = new Date(today.slice(0, 10));
  const date = /^\d{4}-\d\d-\d\d/.exec(day)?.[0];
  const weekday = WEEKDAYS.indexOf(fold(day));
  const known = date ? (Date.parse(date) - now.getTime()) / DAY_MS : DAYS[fold(day)];
  const offset = weekday < 0 ? (known ?? Number(day)) : (weekday - now.getUTCDay() + 7) % 7;
  if (Number.isInteger(offset)) return offset;
  throw new UnfitReply(`dayOffset must be the number of days after today (${today}), not "${day}".`);
}

/** "local", "the user's time zone" */
export const isHere = (place: string): boolean => /^\W*(?:the )?(?:local|current|here|my|user)/i.test(place);

/** The zone that is called after a city: "Berlin", "New York, USA". */
export function zoneOfCity(place: string): string | undefined {
  const city = fold(place.split(',')[0] ?? '');
  return Intl.supportedValuesOf('timeZone').find((zone) => fold(zone.split('/').at(-1) ?? '') === city);
}

/**
 * The zone of a place. Without one that it knows, the application tells the time of this place as if it had
 * been asked for.
 */
function timeZoneOf(place: string): string | undefined {
  if (isTimeZoneName(place)) return place;
  if (isHere(place)) return undefined;
  const known = zoneOfCity(place);
  if (known) return known;
  throw new UnfitReply(`timeZone must be an IANA name such as "Europe/Oslo", not "${place}".`);
}
