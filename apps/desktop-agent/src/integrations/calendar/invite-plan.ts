// An invitation as it is reviewed, and whether its time is free.

import { randomBytes } from 'node:crypto';
import { sha256 } from '#common/sha256.ts';
import type { SettledInvite } from '#shared/ai/replies/forms.ts';
import { listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { BusyTime, InvitationPlan, InvitationReview } from '#shared/integrations/contract.ts';
import { isTimeZoneName } from '#shared/time-zone.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { shortDigest } from '../../turns/permissions/permission-key.ts';
import type { InviteAvailability } from '../calendar-invites.ts';
import { GOOGLE } from '../google/addresses.ts';
import { type CalendarEvent, isDeclined } from './events.ts';
import {
  type CalendarInviteFields,
  type CalendarInviteTiming,
  calendarInviteDraftFields,
  calendarInviteEventTiming,
  type InviteDraft,
  SEND_INVITE,
} from './invite-fields.ts';
import { calendarEndpointInstant } from './zoned-time.ts';

/** A plan that was read back from an approval or a saved run. */
export interface Invitation extends CalendarInviteFields {
  /** The identity of the write: every attempt at one plan has the same. */
  readonly eventId: string;
  /**
   * Null when the plan names no account. It is also what calendarInviteAvailability uses to tell
   * which events this account has declined.
   */
  readonly accountEmail: string | null;
  readonly addGoogleMeet: boolean;
  /**
   * Decides what an overlap does: true lets the invitation through with a warning, false asks for
   * another time.
   */
  readonly onlyWarns: boolean;
  readonly reviewedConflicts: readonly BusyTime[];
  /** Whoever sends it has been told how its time stood then. */
  readonly preparedAt: number;
  /**
   * Worked out from the draft at each reading; the plan itself doesn't store it.
   */
  readonly timing: CalendarInviteTiming;
}

/**
 * One shared object for every caller, frozen so that none can change the answer of another.
 */
export const AVAILABILITY_UNAVAILABLE = Object.freeze({
  ok: false,
  action: SEND_INVITE,
  retryable: true,
  reason: 'calendar_availability_unavailable',
  message:
    'I couldn’t verify Calendar availability for the full meeting interval. Please retry. Nothing was saved or sent.',
});

export const TIME_INVALID = askAgain(
  'calendar_time_invalid',
  'startsAt',
  'That meeting time is invalid or ambiguous in its timezone. What exact time and UTC offset should I use? Nothing was saved or sent.',
);

/** What to ask before an invitation's time can be relied on; null when it is clear. */
export function questionAboutTime({ timeZone, startsAt }: CalendarInviteTiming) {
  // The zone is tested before the time, because a start can't be judged in a zone that isn't
  // known, and the user should be asked about the part that is wrong.
  if (!isTimeZoneName(timeZone)) {
    const message = `I can’t tell which time zone “${timeZone}” is. Which big city has the same time, such as London or New York? Nothing was saved or sent.`;
    return askAgain('calendar_time_invalid', 'timeZone', message);
  }
  return Number.isNaN(startsAt) ? TIME_INVALID : null;
}

/**
 * The plan of an invitation. Each draws its own event id, so that a new request never meets the event of an
 * earlier one.
 */
export function googleCalendarInvitePlan(draft: InviteDraft, accountEmail: string | null): InvitationPlan {
  const trimmed = (value: unknown) => textOf(value).trim();
  // Only the exact word “warn” relaxes the conflict policy; a missing or unknown value blocks.
  // Twenty random bytes give the 40 hex digits that readInvitation requires. The attendees are
  // cloned, so later changes to the draft don't reach a plan under review.
  return {
    version: 1,
    action: SEND_INVITE,
    accountEmail,
    conflictPolicy: draft.conflictPolicy === 'warn' ? 'warn' : 'block',
    eventId: randomBytes(20).toString('hex'),
    preparedAt: Date.now(),
    draft: {
      title: trimmed(draft.title),
      attendees: structuredClone(draft.attendees),
      startsAt: trimmed(draft.startsAt),
      durationMinutes: draft.durationMinutes,
      addGoogleMeet: draft.addGoogleMeet === true,
      description: trimmed(draft.description),
      timeZone: trimmed(draft.timeZone || draft.timezone),
    } satisfies InviteDraft,
  };
}

export function readInvitation(plan: InvitationPlan): Invitation | null {
  const draft = membersOf(plan.draft as Unread<SettledInvite>);
  const fields = calendarInviteDraftFields(draft);
  // A plan without an id gets one from its contents, not a random one, so that reading the same
  // plan again yields the same event.
  const eventId = textOf(plan.eventId ?? deterministicEventId(draft));
  // Null covers both a draft whose fields don't hold and an id of the wrong form. Callers must
  // handle it before they use the invitation.
  if (!fields || !/^[0-9a-f]{40}$/.test(eventId)) return null;
  // The plan may come from storage, so its members are converted one by one. A preparedAt that is
  // missing, zero or not a number becomes the present moment.
  return {
    ...fields,
    eventId,
    accountEmail: textOf(plan.accountEmail) || null,
    addGoogleMeet: draft.addGoogleMeet === true,
    onlyWarns: plan.conflictPolicy === 'warn',
    reviewedConflicts: listOf(plan.reviewedConflicts)
      .map(membersOf)
      .map(({ startsAt, endsAt, timeZone }) => ({
        startsAt: textOf(startsAt),
        endsAt: textOf(endsAt),
        timeZone: textOf(timeZone),
      })),
    preparedAt: Number(plan.preparedAt) || Date.now(),
    timing: calendarInviteEventTiming(draft, fields),
  };
}

function deterministicEventId({ title, attendees, startsAt, durationMinutes }: InviteDraft): string {
  const guests = Array.isArray(attendees)
    ? attendees.map((guest) => textOf(guest).toLowerCase()).sort()
    : attendees;
  // The id is a hash of this object's JSON, so the names and order of its members are part of it.
  // Changing them would give plans without a stored id a new identity, and a repeated attempt
  // would no longer match the first.
  const meeting = {
    title: textOf(title).trim(),
    attendees: guests,
    startsAt: textOf(startsAt).trim(),
    durationMinutes,
  };
  return sha256(JSON.stringify(meeting)).slice(0, 40);
}

export function googleCalendarInvitationReview(plan: InvitationPlan): InvitationReview | null {
  const invitation = readInvitation(plan);
  if (!invitation) return null;
  const { title, attendees, durationMinutes, description, addGoogleMeet, timing, reviewedConflicts } =
    invitation;
  // The start comes from the computed timing, not from the draft's own text. Conflicts are left
  // out entirely when there are none, which matters because invitationPermission hashes this
  // object.
  return {
    title,
    attendees,
    startsAt: timing.start.dateTime,
    timeZone: timing.timeZone,
    durationMinutes,
    accountEmail: textOf(invitation.accountEmail),
    description,
    addGoogleMeet,
    ...(reviewedConflicts.length > 0 && { conflicts: reviewedConflicts }),
  };
}

export function invitationPermission(title: string, reviewed: unknown) {
  // The scope is a digest of the whole review, so permission holds for exactly what was shown.
  // Changing the duration from 30 to 45 minutes gives another scope.
  return {
    action: SEND_INVITE,
    risk: 'sensitive_state_change',
    domain: GOOGLE.calendarHost,
    scope: shortDigest(JSON.stringify(reviewed)),
    label: `Create and send “${title}”`,
  } as const;
}

export function invitationSubject(title: string, toWhom: readonly string[]): ProposalSubject {
  return { what: `Create and send “${title}”`, where: 'Google Calendar', toWhom };
}

/** Shows a plan to the user and asks for leave to send it. */
export function invitationApprovalRequest(plan: InvitationPlan, event: InvitationReview, message: string) {
  // The preview carries the draft as the plan holds it, beside the event in its reviewed form.
  const requests = [{ method: 'CREATE', path: 'Primary calendar event', body: plan.draft }];
  return {
    ok: false,
    action: SEND_INVITE,
    reason: 'permission_required',
    needsUserInput: true,
    message,
    permission: invitationPermission(event.title, event),
    subject: invitationSubject(event.title, event.attendees),
    approvalPreview: {
      kind: 'calendar_invitation',
      event,
      provider: 'Google Calendar',
      summary: message,
      requests,
    },
  } satisfies TaskExecution;
}

/** Judges the events that lie in an invitation's time. All-day events are read in the calendar's own zone. */
export function calendarInviteAvailability(
  events: readonly CalendarEvent[],
  { timing, accountEmail, onlyWarns }: Invitation,
  calendarZone: string,
): InviteAvailability {
  // Cancelled events, those marked as free and those this account declined take up no time.
  // Without a calendar zone, all-day events fall back to the invitation's zone. Comparisons with
  // NaN are false, so a single event whose start or end comes out as NaN makes the whole answer
  // unavailable.
  const busy = events
    .filter(
      (event) =>
        event.status !== 'cancelled' &&
        event.transparency !== 'transparent' &&
        !isDeclined(event, accountEmail),
    )
    .map(({ start, end }) =>
      [start, end].map((time) =>
        calendarEndpointInstant(time, (!time.dateTime && calendarZone) || timing.timeZone),
      ),
    )
    .map(([start = Number.NaN, end = Number.NaN]) => ({ start, end }));
  // What cannot be read is never taken for free time.
  if (!busy.every(({ start, end }) => end >= start)) return AVAILABILITY_UNAVAILABLE;

  // Touching ends don't clash. For a meeting from 10:00 to 10:30, an event from 9:30 to 10:00 is
  // no conflict, but one from 10:15 to 11:00 is. An event of no length passes the check above and
  // is ignored here.
  const conflicts = busy
    .filter(({ start, end }) => end > start && start < timing.endsAt && end > timing.startsAt)
    .map(({ start, end }) => ({
      startsAt: new Date(start).toISOString(),
      endsAt: new Date(end).toISOString(),
      timeZone: calendarZone,
    }));
  if (conflicts.length === 0) return { ok: true };
  // With the warn policy an overlap still answers ok: true, so a caller has to look at conflicts
  // and warning to learn of it.
  if (onlyWarns) {
    const warning =
      'This invitation overlaps an existing meeting. Approving will schedule it at the reviewed time anyway.';
    return { ok: true, conflicts, warning };
  }
  const { timeZone, startsAt, endsAt } = timing;
  // Intl's format is a getter that returns a bound function, so it can be taken off its formatter
  // like this.
  const { format } = new Intl.DateTimeFormat('en', { dateStyle: 'medium', timeStyle: 'short', timeZone });
  const message = `Your calendar is busy during ${format(startsAt)}–${format(endsAt)} (${timeZone}). What other time should I use? Nothing was saved or sent.`;
  return { ...askAgain('calendar_time_conflict', 'startsAt', message), conflicts };
}

function askAgain(reason: Reason, field: 'startsAt' | 'timeZone', message: string) {
  // Names the one field the answer should fill, and repeats the message as the question to put to
  // the user.
  const clarification = { fields: [field], message };
  return { ok: false, action: SEND_INVITE, needsUserInput: true, reason, message, clarification } as const;
}
