import type { AIOperation } from '#shared/ai/operations.ts';
import { type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import type { OperationResult } from '../operation.ts';
import { anyRecord, choice, flag, list, record, text, told, whole } from './form.ts';
import { asData, asMember, type OperationGuide } from './guide.ts';

const invite = {
  'title?': text,
  'attendees?': told(list(text), 'Email addresses.'),
  'startsAt?': told(text, 'ISO time.'),
  'durationMinutes?': whole,
  'description?': text,
  'timeZone?': text,
  'addGoogleMeet?': flag,
};

export const meetingGuides = {
  extractCalendarBrowserMeetings: {
    purpose: `Read the meetings of that date from the events of a calendar page. title is copied from the event's text letter
by letter. Minutes count from midnight; leave them out where the event tells no time.`,
    form: record({
      meetings: list(record({ id: text, title: text, 'startMinutes?': whole, 'endMinutes?': whole })),
    }),
    finish({ meetings }) {
      const times = { startMinutes: null, endMinutes: null };
      return {
        result: {
          ok: true,
          meetings: listOf(meetings).map((meeting) => ({ ...times, ...membersOf(meeting) })),
        },
      };
    },
  },
  extractCalendarInviteInputs: {
    purpose: `Take the details of a meeting invitation from the request, the source and the conversation. Make up nothing: ask
in question for what nobody told. Title, attendees and start are needed.`,
    form: record({
      ...invite,
      'question?': text,
      'missing?': told(list(text), 'The members that are missing.'),
    }),
    finish: finishInvite,
  },
  composeMeetingBriefWithAI: {
    purpose: `Prepare the person for a meeting, from internalContext and research alone. Leave a list empty rather than guess,
and name in missingContext what would have helped.`,
    form: record({
      attendeeContext: list(text),
      companyContext: text,
      previousConversations: text,
      openCommitments: list(text),
      relevantMetrics: list(text),
      suggestedAgenda: list(text),
      questionsToAsk: list(text),
      missingContext: list(text),
      internalSources: list(anyRecord),
      sources: list(anyRecord),
    }),
    finish: asData,
  },
  summarizeMeetingWithAI: {
    purpose:
      'Sum up a meeting for somebody in that role: what was decided, who does what by when, what stays open.',
    form: record({ sections: list(record({ title: text, items: list(text, 30) }), 8) }),
    finish: asMember('sections'),
  },
  researchMeetingParticipantsWithAI: {
    purpose: `Tell who these people and companies are. You cannot look anything up, so leave out everybody you don't know for
certain.`,
    form: record({ people: list(anyRecord), companies: list(anyRecord) }),
    finish: asData,
  },
  interpretVoiceApproval: {
    purpose: `The person was asked out loud whether the proposal may go ahead. Tell what the reply means. Anything but a clear
yes or no to exactly this is other.`,
    form: record({
      decision: choice('approve', 'reject', 'other'),
      confidence: told({ type: 'number', minimum: 0, maximum: 1 }, '1 is certain.'),
    }),
    finish: (written) => ({ result: written }),
  },
  interpretDictationCommand: {
    purpose: `The person dictates into a text field. Tell whether these words are an order to send the text off, or words to
write down. In doubt they are words.`,
    form: record({
      action: choice('submit', 'insert_text'),
      confidence: { type: 'number', minimum: 0, maximum: 1 },
      reason: text,
    }),
    finish: (written) => ({ result: written }),
  },
} satisfies Partial<Record<AIOperation, OperationGuide>>;

function finishInvite({ question, missing, ...inputs }: JsonRecord): OperationResult {
  const envelope = { schemaVersion: 1, capability: 'send_calendar_invite', ok: true };
  if (!question) return { result: { ...envelope, status: 'ready', inputs } };
  const { description: _, attendees, ...found } = inputs;
  const clarification = { message: question, fields: listOf(missing) };
  const partialInputs = {
    ...found,
    ...(attendees !== undefined && { attendees: listOf(attendees).join(', ') }),
  };
  return { result: { ...envelope, status: 'needs_input', partialInputs, clarification } };
}
