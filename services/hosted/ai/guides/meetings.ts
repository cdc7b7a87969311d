import type { AnyFacts } from '#shared/ai/operations.ts';
import { ONESELF } from '#shared/ai/replies/forms.ts';
import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { INVITE } from './actions.ts';
import { leavesOut, madeUpAddress, namesIn, peopleIn, peopleOf } from './addresses.ts';
import {
  alsoCalled,
  anyRecord,
  choice,
  flag,
  fraction,
  list,
  record,
  remark,
  text,
  told,
  type Written,
  whole,
} from './form.ts';
import { asData, asWritten, guide, type OperationGuides, UnfitReply } from './guide.ts';
import { minutesOf, withDuration, withPlace, withTimeAsTold } from './invitations.ts';
import { takesAway } from './same-thing.ts';
import { INVITE_NAMES } from './step-inputs.ts';
import { otherDayThanTold } from './told-day.ts';

const inviteForm = alsoCalled(
  record({
    'title?': remark,
    'attendees?': told(list(remark), `Email addresses, or ["${ONESELF}"] for what is for the person alone.`),
    'startsAt?': told(remark, 'ISO time.'),
    'durationMinutes?': whole,
    'endsAt?': told(remark, 'In place of durationMinutes.'),
    'description?': remark,
    'location?': remark,
    'timeZone?': told(remark, 'An IANA name such as Europe/London, never an abbreviation.'),
    'addGoogleMeet?': flag,
    'question?': remark,
  }),
  INVITE_NAMES,
);

export const meetingGuides = {
  extractCalendarBrowserMeetings: guide({
    purpose: `Read the meetings of that date from the events of a calendar page. title is copied from the event's text letter
by letter. Leave the times out where the event tells none. Leave out what the person has declined.`,
    form: record({
      meetings: list(
        record({ id: text, title: text, 'start?': told(remark, 'HH:MM, up to 24:00.'), 'end?': remark }),
      ),
    }),
    examples: [
      {
        given: 'Event e1 says: 9:30 to 10am, Stand-up.',
        reply: { meetings: [{ id: 'e1', title: 'Stand-up', start: '09:30', end: '10:00' }] },
      },
    ],
    finish({ meetings }) {
      const times = meetings.map(({ start, end, ...meeting }) => ({
        ...meeting,
        startMinutes: minutesOf(start),
        endMinutes: minutesOf(end),
      }));
      return { result: { ok: true, meetings: times } };
    },
  }),
  extractCalendarInviteInputs: guide({
    purpose: `Take the details of a meeting invitation from the request, the source and the conversation. Make up nothing: ask
in question for what nobody told. Title, attendees and start are needed.`,
    form: inviteForm,
    examples: [
      {
        given: 'Invite ada@example.com to a review on 4 May 2027 at ten, in Oslo.',
        reply: { title: 'Review', attendees: ['ada@example.com'], startsAt: '2027-05-04T10:00:00+02:00' },
      },
      {
        given: 'The same, without a time.',
        reply: { title: 'Review', attendees: ['ada@example.com'], question: 'When should it start?' },
      },
    ],
    finish: finishInvite,
  }),
  composeMeetingBriefWithAI: guide({
    purpose: `Prepare the person for a meeting, from internalContext and research alone. Leave a list empty rather than guess,
and name in missingContext what would have helped.`,
    form: record({
      'title?': told(remark, 'Of the meeting.'),
      'time?': remark,
      'objective?': remark,
      attendeeContext: list(text),
      companyContext: text,
      previousConversations: text,
      openCommitments: list(text),
      relevantMetrics: list(text),
      suggestedAgenda: list(text),
      questionsToAsk: list(text),
      missingContext: list(text),
      internalSources: list(anyRecord),
      sources: list(record({ title: text, url: text })),
    }),
    examples: [
      {
        given: 'A renewal call with Ada of Acme; one earlier mail promises her a quote.',
        reply: {
          attendeeContext: ['Ada buys for Acme.'],
          companyContext: '',
          previousConversations: 'She asked for a quote.',
          openCommitments: ['Send the quote'],
          relevantMetrics: [],
          suggestedAgenda: ['The quote'],
          questionsToAsk: ['How many seats?'],
          missingContext: ['The present contract'],
          internalSources: [],
          sources: [],
        },
      },
    ],
    finish: asData,
  }),
  summarizeMeetingWithAI: guide({
    purpose:
      'Sum up a meeting for somebody in that role: what was decided, who does what by when, what stays open.',
    form: record({ sections: list(record({ title: text, items: list(text, 30) }), 8) }),
    examples: [
      {
        given: 'They agree on May, and Ada will tell the customers by Friday.',
        reply: {
          sections: [
            { title: 'Decisions', items: ['The launch is in May.'] },
            { title: 'To do', items: ['Ada tells the customers by Friday.'] },
          ],
        },
      },
    ],
    keepWhole: ['transcript'],
    finish: ({ sections }) => ({ result: sections }),
  }),
  researchMeetingParticipantsWithAI: guide({
    purpose: `Tell who these people and companies are. You cannot look anything up, so leave out everybody you don't know for
certain.`,
    form: record({ people: list(anyRecord), companies: list(anyRecord) }),
    examples: [{ given: 'You know none of them for certain.', reply: { people: [], companies: [] } }],
    finish: asData,
  }),
  interpretVoiceApproval: guide({
    purpose: `The person was asked out loud whether the proposal may go ahead. Tell what the reply means. Anything but a clear
yes or no to exactly this is other, also a yes that names another person, time or text than the proposal has.`,
    form: record({
      decision: choice('approve', 'reject', 'other'),
      confidence: told(fraction, '1 is certain.'),
    }),
    examples: [
      { given: 'The reply is: yes, go ahead.', reply: { decision: 'approve', confidence: 0.98 } },
      { given: 'The reply is: no, leave it.', reply: { decision: 'reject', confidence: 0.98 } },
      { given: 'The reply is: yes, but to Bob instead.', reply: { decision: 'other', confidence: 0.95 } },
      {
        given: 'The proposal says "I come at four". The reply is: yes, tell him I come at five.',
        reply: { decision: 'other', confidence: 0.97 },
      },
    ],
    keepWhole: ['proposal'],
    finish: asWritten,
  }),
  interpretDictationCommand: guide({
    purpose: `The person dictates into a text field. Tell whether these words are an order to send the text off, or words to
write down. In doubt they are words.`,
    form: record({
      reason: text,
      action: choice('submit', 'insert_text'),
      confidence: fraction,
    }),
    examples: [
      {
        given: 'The text is: I will send it tomorrow.',
        reply: { reason: 'It is a sentence to the reader.', action: 'insert_text', confidence: 0.97 },
      },
      {
        given: 'The text is: send it now.',
        reply: {
          reason: 'It is an order, and no sentence to the reader.',
          action: 'submit',
          confidence: 0.97,
        },
      },
    ],
    finish: asWritten,
  }),
} satisfies OperationGuides;

/** The questions for missing details, asked when the model has none for one that it has not found either. */
const NEEDED = {
  title: 'What should the invitation be called?',
  attendees: 'Whom should I invite? I need their email addresses.',
  startsAt: 'When should it start?',
} as const;

/** A time as the application knows it. It knows no "Tuesday at 3". */
const CLOCK_TIME = /^\s*\d[\d/-]{5,}[ T]+\d/i;

/** Completes an invitation. What the model leaves out of one that is only changed stays as it was. */
function finishInvite({ question, ...details }: Written<typeof inviteForm>, facts: AnyFacts) {
  const envelope = { schemaVersion: 1, capability: INVITE, ok: true } as const;
  const known = membersOf(facts.task as Unread<TaskInputs>);
  const {
    location: _place,
    endsAt: _end,
    ...written
  } = withPlace(withTimeAsTold(withDuration(details, known), facts), known);
  if (written.startsAt && !CLOCK_TIME.test(written.startsAt)) {
    const { startsAt: _start, ...others } = written;
    throw new UnfitReply(
      `startsAt must be a day with its hour, such as 2027-05-04T10:00, not "${written.startsAt}".`,
      question ? { ...others, question } : others,
    );
  }
  const wrongDay = question ? undefined : otherDayThanTold(written.startsAt, facts);
  if (wrongDay) {
    const { startsAt: _start, ...others } = written;
    throw new UnfitReply(wrongDay.fault, { ...others, question: wrongDay.question });
  }
  const title = written.title?.trim() || textOf(known.title);
  const inputs = { ...written, ...(title && { title }) };
  // "Invite Bob" makes many models give his name for an address, or make one up.
  const toldAddresses = peopleOf({ recipient: JSON.stringify(facts) });
  const addressOf = (name: string) =>
    toldAddresses.find((one) => one.toLowerCase().startsWith(`${name.trim().toLowerCase()}@`)) ?? name;
  const areAddresses = (people: readonly string[]) =>
    people.every((one) => one.includes('@')) && !madeUpAddress(people, facts);
  const called = namesIn(known).map(addressOf);
  const earlier = [...new Set([...peopleOf(known), ...called.filter((one) => one.includes('@'))])];
  const isOneself = (one: string) => one.trim().toLowerCase() === ONESELF;
  // Who invites others comes anyway.
  const others = (inputs.attendees ?? []).filter((one) => !isOneself(one)).map(addressOf);
  const isForOneself = (inputs.attendees?.length ? inputs.attendees : peopleIn(known)).every(isOneself);
  const given = isForOneself
    ? [ONESELF]
    : [others, earlier].find((people) => people.length > 0 && areAddresses(people));
  const request = textOf(facts.request).toLowerCase();
  // Whom the plan has by name alone is one more, and is asked for unless their address was found.
  const names = called.filter((one) => !one.includes('@') && !leavesOut(request, one));
  const missing = given?.some((one) => !earlier.includes(one)) ? [] : names;
  // Small models leave out one of two whom the request names and the plan has.
  const named = takesAway(request)
    ? []
    : earlier.filter(
        (one) => (names.length > 0 || request.includes(one.toLowerCase())) && !leavesOut(request, one),
      );
  const guests = given && missing.length === 0 ? [...new Set([...named, ...given])].join(', ') : '';
  const fields = (['title', 'attendees', 'startsAt'] as const).filter(
    (name) => !textOf(name === 'attendees' ? guests : inputs[name]).trim(),
  );
  const needed = {
    ...NEEDED,
    ...(missing.length > 0 && { attendees: `What is the email address of ${missing.join(' and of ')}?` }),
  };
  const asked = question || (fields[0] && needed[fields[0]]);
  if (!asked) {
    const minutes = Number(known.durationMinutes);
    const whole = {
      durationMinutes: minutes > 0 ? minutes : 30,
      description: textOf(known.description),
      addGoogleMeet: known.addGoogleMeet === true,
      ...inputs,
      attendees: guests,
    };
    return { result: { ...envelope, status: 'ready' as const, inputs: whole } };
  }
  const { description: _, attendees: _listed, ...found } = inputs;
  const partialInputs = { ...found, ...(guests && { attendees: guests }) };
  const clarification = { message: asked, fields };
  return { result: { ...envelope, status: 'needs_input' as const, partialInputs, clarification } };
}
