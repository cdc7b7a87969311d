import { type CalendarQuery, validateCalendarQuery } from '#shared/ai/evidence/calendar-query.ts';
import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { SettledInvite } from '#shared/ai/replies/forms.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { isOneOf, isRecord, pick, type UnreadMembers } from '#shared/checks.ts';
import { calendarSchedulingContext, localTime } from '#shared/local-time.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import type { AskOperation } from './ask-operation.ts';

type InviteFacts = AIOperationFacts<'extractCalendarInviteInputs'>;

export interface InviteContext extends Pick<InviteFacts, 'source' | 'conversationMessages' | 'task'> {
  readonly originalRequest?: string;
}

export interface CalendarOperations {
  /** The task with what was still open, such as "tomorrow at nine", settled. */
  normalizeCalendarInviteWithBackend(task: TaskInputs): Promise<TaskInputs>;
  /** Asks the service only for what the query leaves open. */
  normalizeCalendarQueryWithBackend(
    query: { readonly scope?: unknown; readonly dayOffset?: unknown },
    purpose?: 'task' | 'calendar_widget',
  ): Promise<CalendarQuery>;
  prepareCalendarInviteInputsWithBackend(
    request: unknown,
    context?: InviteContext,
  ): Promise<AIReply<'extractCalendarInviteInputs'>>;
}

const INVITE_FIELDS = [
  'action',
  'title',
  'attendees',
  'startsAt',
  'durationMinutes',
  'description',
  'timeZone',
  'timezone',
  'addGoogleMeet',
] as const satisfies readonly (keyof SettledInvite)[];

export function createCalendarOperations(ask: AskOperation): CalendarOperations {
  return {
    async normalizeCalendarInviteWithBackend(task) {
      const { ok, task: settled } = await ask('normalizeCalendarInvite', {
        task: pick(task, INVITE_FIELDS),
        schedulingContext: calendarSchedulingContext(),
      });
      if (ok !== true || !isInvite(settled)) {
        throw new Error('Calendar invitation details are unavailable. Try again.');
      }
      return { ...task, ...settled };
    },

    async normalizeCalendarQueryWithBackend({ scope, dayOffset }, purpose = 'task') {
      const isComplete = (scope ?? null) !== null && (dayOffset ?? null) !== null;
      if (isComplete) return validateCalendarQuery({ scope, dayOffset });
      const { ok, query } = await ask('normalizeCalendarQuery', { scope, dayOffset, purpose });
      if (ok !== true) throw new Error('Calendar query defaults are unavailable. Try again.');
      return validateCalendarQuery(query);
    },

    prepareCalendarInviteInputsWithBackend: (request, context = {}) => {
      const { source, originalRequest, conversationMessages, task } = context;
      return ask('extractCalendarInviteInputs', {
        request,
        schedulingContext: calendarSchedulingContext(),
        localNow: localTime(),
        ...((source ?? null) !== null && { source }),
        ...(originalRequest && { originalRequest }),
        ...(conversationMessages && { conversationMessages }),
        ...(task && { task }),
      });
    },
  };
}

/** Whether a reply is an invitation. The service may settle the details of one, and nothing else. */
function isInvite(value: unknown): value is object {
  if (!isRecord(value)) return false;
  const { action, conflictPolicy, ...details }: UnreadMembers<SettledInvite> = value;
  return (
    actionFrom(action) === 'send_calendar_invite' &&
    isOneOf(conflictPolicy, [undefined, 'warn', 'block']) &&
    Object.keys(details).every((field) => isOneOf(field, INVITE_FIELDS))
  );
}
