// Completes an invitation whose details are not in the request: from a mail, a file, the open page or an earlier draft.

import { ONESELF } from '#shared/ai/replies/forms.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { wordsWithin } from '#shared/ai/told-words.ts';
import {
  isFilledText,
  isOneOf,
  type JsonRecord,
  listOf,
  membersOf,
  pick,
  textOf,
  type Unread,
  type UnreadMembers,
  withoutAbsent,
} from '#shared/checks.ts';
import { failureFacts } from '#shared/coded-error.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import type { PlannedTask, PlannedTurn, TaskInputs } from '#shared/turns/plan.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { InviteContext } from '../../hosted/ai/operations/calendar.ts';
import type { CapturedPlan } from '../../planner/connections/cross-app-source.ts';
import { plannedAction } from '../../planner/planned-action.ts';
import { retainedTask } from '../../planner/retained-task.ts';
import { plannedTextForOthers, textForOthers } from '../../planner/text-for-others.ts';
import type { ActionRequest } from '../../turns/executors/action-executor.ts';
import type { PreparedInputs } from '../calendar-invites.ts';
import type { MailContact, MailMetadata } from '../gmail/gmail.in-page.ts';
import type { InviteSourceTurn, SourcedPlan } from '../google-apps.ts';
import { calendarInviteDraftFields, refusesDescription, SEND_INVITE } from './invite-fields.ts';

export type InviteInputs = ReturnType<typeof createInviteInputs>;

/**
 * Both members are optional, so a task can also be prepared with no turn at hand, as the default
 * of prepareCalendarInviteTask does.
 */
type Said = Partial<Pick<InviteSourceTurn, 'message' | 'conversationMessages'>>;

type Invite = Extract<AIReply<'extractCalendarInviteInputs'>, { readonly status: 'ready' }>;

/**
 * The fields that a plan can declare missing and that draftOf then clears. The description isn't
 * among them, because an invitation may go out with an empty one.
 */
const OPEN_FIELDS: readonly (keyof TaskInputs)[] = [
  'title',
  'attendees',
  'startsAt',
  'durationMinutes',
  'timeZone',
  'addGoogleMeet',
];

/**
 * The first two methods it returns meet in extractTask, which gathers request, source and
 * conversation and passes them to the third, the one place here that calls the AI.
 */
export function createInviteInputs(
  ai: Pick<HostedAI, 'prepareCalendarInviteInputsWithBackend'>,
  /** Whose calendar it is, where that is known. */
  ownAddress: () => Promise<string | null>,
  captureSource: (planned: PlannedTurn, turn: InviteSourceTurn) => Promise<CapturedPlan>,
) {
  async function prepareCalendarInviteSourcePlan(
    planned: PlannedTurn,
    turn: InviteSourceTurn,
  ): Promise<SourcedPlan> {
    const isOwnTask =
      listOf(planned.task_plan?.steps).length === 0 && planned.relationship !== 'related_request';
    const isInvitation =
      plannedAction(planned) === SEND_INVITE && isOneOf(planned.status, ['ready', 'needs_input']);
    // A turn with steps of its own, a related request, another action or another status goes back
    // untouched, with no source read and no AI call.
    if (!planned.task || !isOwnTask || !isInvitation) return { planned };

    const given: TaskInputs = planned.task;
    // A value that was given wins over the list of missing fields. The test is for null or
    // undefined, so addGoogleMeet: false counts as given and isn't asked for again.
    const unresolved = OPEN_FIELDS.filter(
      (field) => planned.missing_fields?.includes(field) && given[field] == null,
    );
    const task = draftOf(planned, turn, unresolved);
    const ready = (inputs: TaskInputs): SourcedPlan => ({
      planned: {
        ...planned,
        status: 'ready',
        action: SEND_INVITE,
        task: inputs as PlannedTask,
        missing_fields: [],
      },
    });
    // The short way out: with nothing open and a draft that passes, neither a source nor the AI is
    // needed.
    if (unresolved.length === 0 && calendarInviteDraftFields(task)) return ready(task);

    const documents = turn.conversationAttachments.flatMap(({ filename, mimeType, ...file }) =>
      'text' in file && isFilledText(file.text) ? [{ filename, mimeType, content: file.text }] : [],
    );
    // Attachments serve as the source only when the draft has none, and only those with text
    // count.
    if (!task.source && documents.length > 0) task.source = { kind: 'attachments', documents };
    // The open page may be read only if the plan both needs private data and says what to read.
    // Otherwise activePageContext goes on as false, even if the turn had one.
    const mayReadPage =
      planned.requires_private_data === true && isFilledText(planned.source_requests?.private_read);
    const captured = await captureSource(
      { ...planned, task: task as PlannedTask },
      { ...turn, activePageContext: mayReadPage && turn.activePageContext },
    );
    // A source that couldn't be captured ends the preparation with the capture's own plan and
    // message; the AI isn't asked to fill the gap.
    if (captured.error)
      return { planned: captured.planned, error: { message: textOf(captured.error.message) } };

    // The command already kept in the task comes first, so in a continued draft a short answer
    // such as “at three” doesn't replace the request that began it.
    const originalCommand = textOf(task.originalCommand || turn.message || task.description);
    const sourced = { ...captured.planned.task, originalCommand };
    const prepared = await extractTask(sourced, turn);
    if (prepared.ok) return ready(prepared.inputs);
    // What the AI did find is laid over the task and returned with the error, so a question about
    // one field doesn't lose the others.
    return { planned: { ...planned, task: { ...sourced, ...prepared.partialInputs } }, error: prepared };
  }

  /**
   * Makes a task's inputs an invitation. A draft that is whole stays as it is, unless something was read to
   * change it.
   */
  async function prepareCalendarInviteTask(task: TaskInputs, said: Said = {}): Promise<PreparedInputs> {
    // A settled task comes back as the same object, with its approval as it was. One that goes
    // through extractTask comes back with approvedStateChange set to false.
    const isSettled = !task.isReadAnew && calendarInviteDraftFields(task);
    return isSettled ? { ok: true, inputs: task } : extractTask(task, said);
  }

  async function extractTask(
    task: TaskInputs,
    { message, conversationMessages = [] }: Said,
  ): Promise<PreparedInputs> {
    // A document without readable text leads to a question to the user, so the AI isn't asked to
    // work out a meeting from a source it can't see.
    const source = sourceToSend(task.source);
    if (source === UNREADABLE) {
      const text =
        'I couldn’t read the selected document. Open or attach its contents, or provide the meeting details.';
      return notPrepared(text, {
        needsUserInput: true,
        clarification: { message: text, fields: ['source'] },
      });
    }
    // The lowercase timezone is added because a task may carry the zone under either spelling, and
    // OPEN_FIELDS has just one.
    const filled = Object.entries(pick(task, [...OPEN_FIELDS, 'timezone'])).filter(([, value]) =>
      textOf(value),
    );
    const provided = { ...Object.fromEntries(filled), description: textForOthers(task) };
    const { originalCommand, command, description }: ActionRequest['parameters'] = task;
    // In order of preference: the current message first, then the older wording. If none has text,
    // the JSON of the known fields becomes the request.
    const words = [message, originalCommand, command, description, task.request];
    // Filtered before it is cut, so entries of other roles don't use up the twelve places. The
    // latest twelve are kept, each shortened.
    const conversation = conversationMessages
      .filter(({ role }) => isOneOf(role, ['user', 'assistant']))
      .slice(-12)
      .map(({ role, text }) => ({ role, content: wordsWithin(text, 4000) }));
    const prepared = await extractCalendarInviteWorkflowInputs(
      { ...task, request: words.find((text) => isFilledText(text)) ?? JSON.stringify(provided) },
      {
        context: {
          task: provided,
          source,
          originalRequest: wordsWithin(textOf(originalCommand), 16_000),
          conversationMessages: conversation.length > 0 ? conversation : undefined,
        },
      },
    );
    // A failure goes back as it is. On success the description is also stored as content, the
    // field from which draftOf takes the text of an earlier draft.
    if (!prepared.ok) return prepared;
    // No earlier approval covers what was found only now.
    return {
      ok: true,
      inputs: { ...prepared.inputs, content: prepared.inputs.description, approvedStateChange: false },
    };
  }

  async function extractCalendarInviteWorkflowInputs(
    inputs: TaskInputs,
    { context }: { readonly context?: InviteContext } = {},
  ): Promise<PreparedInputs> {
    const request = textOf(inputs.request).trim();
    // Workflows that were saved earlier name the fields themselves.
    if (!request) return { ok: true, inputs };
    let reply: AIReply<'extractCalendarInviteInputs'>;
    try {
      reply = await ai.prepareCalendarInviteInputsWithBackend(request, context);
    } catch (error) {
      return serviceFailure(error);
    }
    // The optional chaining lets an absent reply fail here too, with the same message as a reply
    // for another capability.
    if (reply?.capability !== SEND_INVITE) {
      return notPrepared('The meeting preparation response is invalid. Try again.');
    }
    if (reply.status === 'blocked') return notPrepared(reply.error.message);
    if (reply.status === 'needs_input') {
      const { clarification, partialInputs } = reply;
      return notPrepared(clarification.message, { needsUserInput: true, clarification, partialInputs });
    }
    const { attendees: guests } = reply.inputs;
    // ONESELF is a marker, not an address, and has to be replaced before the check below. The own
    // address is looked up only in that case, and null means it isn't known, so the user is asked
    // for it.
    const attendees = guests === ONESELF ? await ownAddress() : guests;
    if (attendees === null) {
      const text = 'What is your own email address? I put the appointment into your calendar with it.';
      const clarification = { message: text, fields: ['attendees'] };
      return notPrepared(text, { needsUserInput: true, clarification });
    }
    const invite = { ...reply.inputs, attendees };
    if (!isWhole(invite)) return notPrepared('The prepared meeting details are incomplete. Try again.');
    // The reply's values replace those of the task, while members that withoutAbsent drops leave
    // the task's own standing.
    return { ok: true, inputs: { ...inputs, ...withoutAbsent(invite) } };
  }

  return Object.freeze({
    prepareCalendarInviteSourcePlan,
    prepareCalendarInviteTask,
    extractCalendarInviteWorkflowInputs,
  });
}

/** The earlier draft under what was planned now, without what the planner has called open again. */
function draftOf(
  planned: PlannedTurn,
  turn: InviteSourceTurn,
  unresolved: readonly (keyof TaskInputs)[],
): TaskInputs {
  const { pendingTask, planningSource, activeBrowserUrl, activeBrowserPage } = turn;
  // An earlier draft counts only if this turn continues it and it is an invitation too. In other
  // cases the new draft starts from nothing.
  const waiting = planned.relationship === 'continue_pending' ? retainedTask(pendingTask ?? null) : null;
  const earlier: TaskInputs = waiting?.action === SEND_INVITE ? waiting : {};
  // Nulls are dropped so that they can't erase earlier values: a planned timeZone of null leaves
  // an earlier “Europe/Paris” in place, while addGoogleMeet: false still replaces true.
  const given = Object.fromEntries(Object.entries(planned.task ?? {}).filter(([, value]) => value != null));
  // Refusing a description discards the earlier text only. Text planned in this turn still comes
  // first on the next line.
  const kept = refusesDescription(turn.message) ? '' : textOf(earlier.content);
  const content = plannedTextForOthers(planned) || kept;
  // Later members win: this turn's values over the earlier draft, and the reset approval over
  // both, so consent to the earlier draft doesn't carry over to a changed one.
  const task: TaskInputs = { ...earlier, ...given, content, action: SEND_INVITE, approvedStateChange: false };
  // A start was settled in the zone that is now in doubt, so it goes with it. If only timeZone is
  // open, then timeZone, timezone and startsAt are all deleted.
  const withZone: readonly (keyof TaskInputs)[] = unresolved.includes('timeZone')
    ? ['timezone', 'startsAt']
    : [];
  for (const field of [...unresolved, ...withZone]) delete task[field];
  // The planning source is used only while the live page still shows the address it came from;
  // after a navigation it would describe another page. If all of these are undefined the test
  // passes too, and the source merely stays undefined.
  const isStillOpen =
    planningSource?.sourceUrl === activeBrowserUrl && activeBrowserPage?.url() === activeBrowserUrl;
  if (!task.source && isStillOpen) task.source = planningSource;
  return task;
}

/**
 * A symbol can't be equal to anything a source contains, so no document text can be mistaken for
 * this answer.
 */
const UNREADABLE = Symbol('unreadable');

/** The text of a source and who wrote to whom, but nothing else of it, such as where a file lies. */
function sourceToSend(source: unknown): unknown {
  const { document, content, answer, title, metadata } = membersOf(source as Unread<WrittenSource>);
  const text = membersOf(document).body || content || answer;
  // Without text, a document known by its path is unreadable. Anything else passes through whole,
  // which is how a source of kind attachments keeps its list of documents, and how a missing
  // source stays missing.
  if (!isFilledText(text)) return membersOf(document).path ? UNREADABLE : source;
  const from = membersOf(metadata as Unread<MailMetadata>);
  const mail = from.provider === 'gmail' && mailHeaders(from);
  // Text with neither title nor mail headers goes out as a bare string; with a title “Plan” it
  // becomes an object with content and title.
  return mail || title
    ? { content: text, ...(title ? { title } : {}), ...(mail && { metadata: mail }) }
    : text;
}

function mailHeaders(metadata: UnreadMembers<MailMetadata>): JsonRecord {
  // Members are picked by name here and below, so whatever else the mail metadata holds stays
  // behind. A new field reaches the AI only if it is added to these lists.
  const contact = (value: Unread<MailContact> | undefined) => pick(membersOf(value), ['name', 'address']);
  const messages = listOf(metadata.messages)
    .map(membersOf)
    .map((message) => ({
      ...pick(message, ['messageId', 'bodyVisible', 'bodyComplete']),
      ...(message.from ? { from: contact(message.from) } : {}),
      recipients: listOf(message.recipients).map(contact),
      headerFields: listOf(message.headerFields)
        .map(membersOf)
        .map(({ label, contacts }) => ({ label, contacts: listOf(contacts).map(contact) })),
    }));
  return { ...pick(metadata, ['provider', 'threadId', 'subject']), messages };
}

/**
 * Whether an invitation has all that it needs. A description may be empty, but not missing. The rest the
 * draft itself needs.
 */
function isWhole(inputs: Invite['inputs']): boolean {
  const { description, addGoogleMeet } = inputs;
  return (
    description !== undefined && addGoogleMeet !== undefined && calendarInviteDraftFields(inputs) !== null
  );
}

function serviceFailure(error: unknown): PreparedInputs {
  const { name, code, retryable, status = 0 } = failureFacts(error);
  // A cancelled request isn't a failure to report, so it is thrown on to whoever cancelled it.
  if (name === 'AbortError' || code === 'REQUEST_CANCELLED') throw error;
  // Statuses such as 503, 429 and 408 count as passing, and so does any error marked retryable. An
  // error without a status has 0 here and counts as lasting unless it is marked.
  const willPass = retryable === true || status >= 500 || isOneOf(status, [408, 429]);
  if (!willPass) return notPrepared('Meeting details are unavailable. Try again.');
  const message =
    'I couldn’t prepare the invitation right now. Your request is still here. Try again when you’re ready.';
  return notPrepared(message, { retryable: true });
}

/**
 * The extra members are spread first, so they can't override ok, reason or message.
 */
function notPrepared(message: string, more?: Partial<PreparedInputs & { ok: false }>): PreparedInputs {
  return { ...more, ok: false, reason: 'calendar_invite_extraction_failed', message };
}
