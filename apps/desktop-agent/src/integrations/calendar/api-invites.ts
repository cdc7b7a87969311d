// Prepares an invitation, checks its time, and creates it once. A lost reply is settled by reading, never by sending.

import { join } from 'node:path';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import type { InvitationPlan } from '#shared/integrations/contract.ts';
import { canReadCalendar } from '#shared/integrations/google.ts';
import { escapeHtml } from '#shared/text/html-text.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { pauseUnlessCancelled } from '../../browser/contract.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import { reconcileExternalOperation } from '../../execution/operation-record.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import type { InviteAvailability, InviteOptions } from '../calendar-invites.ts';
import { type AccessFailure, type GoogleAccount, isAccessFailure } from '../google/account.ts';
import { GOOGLE } from '../google/addresses.ts';
import { type ApiPreparationResult, GOOGLE_WORKSPACE_DISABLED } from '../google/oauth-config.ts';
import { googleWorkspaceGrantedPermissions, googleWorkspaceHasPermissions } from '../google/permissions.ts';
import { type GoogleReply, googleFailureText, withGoogleWords } from '../google/request.ts';
import {
  type CalendarEvent,
  type CalendarEvents,
  type CalendarMcpSession,
  parseEvent,
  videoLinks,
} from './events.ts';
import { calendarInviteDraftFields, type InviteDraft, SEND_INVITE } from './invite-fields.ts';
import {
  AVAILABILITY_UNAVAILABLE,
  calendarInviteAvailability,
  googleCalendarInvitePlan,
  type Invitation,
  questionAboutTime,
  readInvitation,
} from './invite-plan.ts';
import { calendarEndpointInstant } from './zoned-time.ts';

export type ApiInvites = ReturnType<typeof createApiInvites>;

/** The event that is the invitation. The session is the one that made or found it. */
interface Made {
  readonly event: CalendarEvent;
  readonly session?: CalendarMcpSession | null;
  readonly existed?: true;
  /** The journal's entry whose reply was lost. */
  readonly operationId?: string;
}

const OVER = 'This meeting’s time has already passed. Check the date before you send the invitation.';
const CALENDAR_ACCESS = { loginService: 'Google Calendar', requiredPermissions: ['calendar'] };
const MEET_READS = 3;
const MEET_PAUSE_MS = 500;
const MOST_REMEMBERED = 200;

/** The file with the ids of events. Google's tool server names an event itself: its id for each plan's. */
const SERVER_IDS: VersionedStoreOptions<{ eventIds: Record<string, string> }> = {
  version: 1,
  holds: null,
  createDefault: () => ({ eventIds: {} }),
  validate({ eventIds }) {
    if (!isRecord(eventIds)) throw new Error('Invalid Calendar invitations.');
  },
};

export function createApiInvites(account: GoogleAccount, calendar: CalendarEvents, rootDir: string) {
  const serverIdsFile = join(rootDir, 'data', 'calendar-invitations.local.json');

  async function prepareGoogleCalendarInvite(draft: InviteDraft): Promise<ApiPreparationResult> {
    const { mode, configured } = account.config();
    if (mode === 'disabled') return GOOGLE_WORKSPACE_DISABLED;
    if (mode === 'browser_fallback') return { available: false, fallback: true };
    if (!configured) {
      const message =
        'Google Calendar authorization is not configured for this environment. Nothing was saved or sent.';
      return { available: true, valid: false, reason: 'google_calendar_oauth_not_configured', message };
    }
    if (!calendarInviteDraftFields(draft)) {
      return { available: true, valid: false, message: 'The Calendar invite details are incomplete.' };
    }
    const grant = await account.readGrant();
    if (grant?.email && googleWorkspaceHasPermissions(grant, ['calendar'])) {
      return { available: true, valid: true, plan: googleCalendarInvitePlan(draft, grant.email) };
    }
    const mayRead = grant?.email && canReadCalendar(googleWorkspaceGrantedPermissions(grant));
    const { url, message } = await account.offerSignIn(
      ['calendar'],
      mayRead
        ? `${BRAND_NAME} may read your Calendar, but not create events yet. Allow that, and I’ll continue with the invitation.`
        : 'Connect Google Calendar before creating an invitation.',
    );
    return { available: true, valid: true, needsLogin: true, authorizationUrl: url, message };
  }

  async function withoutAccess(failure: AccessFailure, before: string): Promise<TaskExecution> {
    if (!failure.needsLogin) return { ...failure, action: SEND_INVITE };
    const message = `Google Calendar needs to be reconnected before ${before}. Nothing was saved or sent.`;
    const offer = await account.offerSignIn(['calendar'], message);
    return {
      ...failure,
      action: SEND_INVITE,
      externalLogin: false,
      ...CALENDAR_ACCESS,
      ...offer,
    };
  }

  /** Reads the invitation's time. With the session come what a run needs: the way to Google, and its own event. */
  async function lookAtTime(
    invitation: Invitation,
    { preferMcp }: InviteOptions,
  ): Promise<{ availability: InviteAvailability; session?: CalendarMcpSession | null; existing?: Made }> {
    const { timing, eventId, accountEmail } = invitation;
    const question = questionAboutTime(timing);
    if (question) return { availability: question };
    try {
      const session = preferMcp ? await calendar.calendarMcpSession(accountEmail) : null;
      const listing = await calendar.listEvents({
        need: needOf(invitation, true),
        timeMin: new Date(timing.startsAt).toISOString(),
        timeMax: new Date(timing.endsAt).toISOString(),
        session,
      });
      if (!listing.ok && isAccessFailure(listing.failure)) {
        return { availability: await withoutAccess(listing.failure, 'checking availability') };
      }
      if (!listing.ok || !listing.complete) return { availability: AVAILABILITY_UNAVAILABLE };

      const serverId = (await readVersionedStore(serverIdsFile, SERVER_IDS)).eventIds[eventId];
      const event = listing.events.find(({ id }) => id === eventId || id === serverId);
      return {
        availability: calendarInviteAvailability(listing.events, invitation, listing.timeZone),
        session,
        existing: event && { event, existed: true, session: listing.source === 'mcp' ? session : null },
      };
    } catch {
      throwIfRequestCancelled();
      return { availability: AVAILABILITY_UNAVAILABLE };
    }
  }

  async function checkGoogleCalendarInviteAvailability(plan: InvitationPlan, options: InviteOptions = {}) {
    const invitation = readInvitation(plan);
    if (!invitation) return AVAILABILITY_UNAVAILABLE;
    const { availability } = await lookAtTime(invitation, options);
    if (!availability.ok || invitation.timing.endsAt > Date.now()) return availability;
    return { ...availability, warning: [OVER, availability.warning].filter(Boolean).join('\n\n') };
  }

  async function runGoogleCalendarInvitePlan(
    plan: InvitationPlan,
    options: InviteOptions = {},
  ): Promise<TaskExecution> {
    if (plan.version !== 1 || plan.action !== SEND_INVITE) {
      throw new Error('The approved Google Calendar API action is invalid.');
    }
    const invitation = readInvitation(plan);
    if (!invitation) {
      const message = 'The Calendar invitation details are no longer valid. Nothing was saved or sent.';
      return failed('calendar_invite_details_invalid', message);
    }
    const { availability, session, existing } = await lookAtTime(invitation, options);
    const refusal = existing ? null : refusalOf(availability, invitation);
    if (refusal) return refusal;

    const canCreate = session?.tools.includes('create_event') && session.tools.includes('get_event');
    const made =
      existing ?? (await (session && canCreate ? createWithMcp(invitation, session) : create(invitation)));
    if (!('event' in made)) return made;
    if (!made.event.id) {
      return unconfirmed('google_calendar_unverified', 'Google Calendar did not return a verifiable event.');
    }
    if (!isInvitation(made, invitation)) {
      const message = 'Google Calendar returned an event that did not match the requested invitation.';
      return unconfirmed('google_calendar_verification_failed', message);
    }
    if (made.operationId) await reconcileExternalOperation(rootDir, made.operationId);
    return sent(invitation, made, invitation.addGoogleMeet ? await awaitConference(made, invitation) : null);
  }

  async function create(invitation: Invitation): Promise<Made | TaskExecution> {
    const { eventId, addGoogleMeet, timing } = invitation;
    const createRequest = { requestId: eventId, conferenceSolutionKey: { type: 'hangoutsMeet' } };
    const conference = addGoogleMeet && { conferenceData: { createRequest } };
    try {
      const reply = await account.request(needOf(invitation), GOOGLE.calendarEvents, {
        query: { sendUpdates: 'all', conferenceDataVersion: addGoogleMeet ? '1' : '0' },
        json: {
          id: eventId,
          ...eventContent(invitation),
          start: timing.start,
          end: timing.end,
          ...conference,
        },
        effect: 'write',
        key: ['calendar_event', eventId],
        rootDir,
      });
      if (isAccessFailure(reply)) return await withoutAccess(reply, 'this invitation can be sent');
      if (reply.ok) return { event: parseEvent(reply.data) };
      // A server that breaks down may have done the work first.
      const event = reply.status >= 500 && (await calendar.readEvent(eventId, needOf(invitation, true)));
      return event ? { event } : notCreated(reply);
    } catch (error) {
      const event = isOutcomeUnknown(error) && (await calendar.readEvent(eventId, needOf(invitation, true)));
      if (!event || !hasTimes(event, invitation)) throw error;
      const { operationId } = membersOf(error);
      return { event, operationId: textOf(operationId) || undefined };
    }
  }

  /**
   * Makes the event through the tool server. Once that was asked, the API never is: whatever goes wrong is
   * thrown.
   */
  async function createWithMcp(invitation: Invitation, session: CalendarMcpSession): Promise<Made> {
    const { start, end } = invitation.timing;
    const times = { startTime: start.dateTime, endTime: end.dateTime, timeZone: start.timeZone };
    const wishes = { notificationLevel: 'ALL', addGoogleMeetUrl: invitation.addGoogleMeet };
    const { id } = parseEvent(
      await session.call('create_event', { ...eventContent(invitation), ...times, ...wishes }, false),
    );
    if (id) {
      await updateVersionedStore(serverIdsFile, SERVER_IDS, ({ eventIds }) => ({
        eventIds: Object.fromEntries(
          [...Object.entries(eventIds), [invitation.eventId, id]].slice(-MOST_REMEMBERED),
        ),
      })).catch(() => {});
    }
    const event = id && (await calendar.readEvent(id, needOf(invitation, true), session));
    if (event && event.summary === invitation.title && hasTimes(event, invitation)) return { event, session };
    const message =
      'Google Calendar could not verify the MCP invitation. Check Calendar before starting another attempt.';
    throw Object.assign(new Error(message), { outcomeUnknown: true, retryable: false });
  }

  async function awaitConference({ event, session }: Made, invitation: Invitation) {
    let conference = calendarConferenceResult(event);
    for (let reads = 0; conference.conferenceStatus === 'pending' && reads < MEET_READS; reads++) {
      await pauseUnlessCancelled(MEET_PAUSE_MS, getRequestCancellationSignal());
      const read = await calendar.readEvent(event.id, needOf(invitation, true), session);
      if (!read) break;
      conference = calendarConferenceResult(read);
    }
    return conference;
  }

  return Object.freeze({
    prepareGoogleCalendarInvite,
    checkGoogleCalendarInviteAvailability,
    runGoogleCalendarInvitePlan,
  });
}

function needOf({ accountEmail }: Invitation, readOnly = false) {
  return { permissions: ['calendar'], readOnly, expectedAccountEmail: accountEmail } as const;
}

/**
 * Names of signs that HTML knows also without a semicolon: a link with "&region=" would become another one.
 */
const SHORT_SIGNS =
  '[AEIOUaeiou](?:acute|circ|grave|uml)|[ANOano]tilde|[Aa]ring|[Cc]cedil|[Oo]slash|[Yy]acute|AElig|aelig|ETH|eth|THORN|thorn|szlig|yuml|AMP|amp|COPY|copy|GT|gt|LT|lt|QUOT|quot|REG|reg|brvbar|cedil|cent|curren|deg|divide|frac(?:12|14|34)|iexcl|iquest|laquo|macr|micro|middot|nbsp|not|ord[fm]|para|plusmn|pound|raquo|sect|shy|sup[123]|times|uml|yen';
const READ_AS_HTML = new RegExp(`&(?=#?\\w+;|#[xX]?\\d|${SHORT_SIGNS})|<(?=[A-Za-z/!?])`, 'g');

/**
 * A text as a description is sent. Google reads that as HTML. Guests with another calendar see the text as it
 * is sent, so little is escaped.
 */
const asWritten = (text: string) => text.replace(READ_AS_HTML, escapeHtml);

function eventContent({ title, description, attendees }: Invitation) {
  return {
    summary: title,
    description: asWritten(description),
    attendees: attendees.map((email) => ({ email })),
  };
}

function refusalOf(
  availability: InviteAvailability,
  { reviewedConflicts, preparedAt, timing }: Invitation,
): TaskExecution | null {
  if (!availability.ok) return availability;
  if (preparedAt < timing.endsAt && timing.endsAt <= Date.now()) {
    const message = 'Its time passed while the invitation waited for your approval. Nothing was sent.';
    return { ...failed('calendar_conflicts_changed', message), needsUserInput: true };
  }
  const isReviewed = availability.conflicts?.every(({ startsAt, endsAt }) =>
    reviewedConflicts.some((seen) => seen.startsAt === startsAt && seen.endsAt === endsAt),
  );
  if (isReviewed !== false) return null;
  const message =
    'Your calendar has a new overlap. Review the invitation again before sending. Nothing new was sent.';
  return { ...failed('calendar_conflicts_changed', message), needsUserInput: true };
}

function hasTimes({ start, end }: CalendarEvent, { timing }: Invitation): boolean {
  return (
    calendarEndpointInstant(start, timing.timeZone) === timing.startsAt &&
    calendarEndpointInstant(end, timing.timeZone) === timing.endsAt
  );
}

function isInvitation({ event, existed }: Made, invitation: Invitation): boolean {
  const guests = invitation.attendees.map((guest) => guest.toLowerCase());
  const invited = event.attendees.map(({ email }) => email.toLowerCase());
  // Google may list the organiser among the guests.
  const others = invited.filter((email) => !guests.includes(email) && email !== invitation.accountEmail);
  return (
    event.status !== 'cancelled' &&
    event.summary === invitation.title &&
    hasTimes(event, invitation) &&
    guests.every((guest) => invited.includes(guest)) &&
    !(existed && others.length > 0)
  );
}

function calendarConferenceResult(event: CalendarEvent) {
  const meeting = videoLinks(event)
    .map(parseSecureUrl)
    .find((url) => url?.hostname === GOOGLE.meetHost && url.pathname !== '/');
  if (meeting) return { conferenceStatus: 'ready', meetingUrl: meeting.href };
  const { statusCode } = event.conferenceData.createRequest.status;
  const conferenceStatus =
    statusCode === 'pending' ? 'pending' : statusCode === 'failure' ? 'failed' : 'unavailable';
  return { conferenceStatus, meetingUrl: null };
}

type Conference = ReturnType<typeof calendarConferenceResult>;

/** What became of the wish for a Meet link. Only an invitation that is a task of its own has a card that shows it. */
function toldOf({ conferenceStatus, meetingUrl }: Conference): string {
  if (meetingUrl) return ` Google Meet: ${meetingUrl}`;
  return conferenceStatus === 'pending'
    ? ' Google is still preparing the Meet link. Check the event in Calendar shortly.'
    : ' Google did not provide a Meet link. Open the event in Calendar to add one.';
}

function sent(
  invitation: Invitation,
  { event, session, existed }: Made,
  conference: Conference | null,
): TaskExecution {
  const { title, attendees, timing, accountEmail, durationMinutes } = invitation;
  const calendarUrl = event.htmlLink || null;
  const when = { startsAt: timing.start.dateTime, timeZone: timing.timeZone, durationMinutes };
  return {
    ok: true,
    action: SEND_INVITE,
    presentation: 'conversation',
    source: session ? 'google_calendar_mcp' : 'google_calendar_api',
    message: (existed
      ? `Calendar invitation already exists for “${title}”. No new invitation was sent.`
      : `Calendar invitation sent for “${title}”.`
    ).concat(conference ? toldOf(conference) : ''),
    output: {
      title,
      attendees,
      ...when,
      accountEmail,
      status: 'sent',
      eventId: event.id,
      calendarUrl,
      ...conference,
    },
    evidence: { provider: 'Google Calendar API', eventId: event.id, eventUrl: calendarUrl, attendees },
  };
}

function notCreated(reply: GoogleReply): TaskExecution {
  if (reply.status !== 401) {
    const failure = failed('google_calendar_api_failed', googleCalendarCreateFailureMessage(reply));
    return reply.status === 409 ? failure : { ...failure, retryable: true };
  }
  const message =
    'Google Calendar authorization expired. Reconnect Google Calendar, then retry the invitation.';
  return {
    ...failed('google_calendar_authorization_expired', message),
    needsLogin: true,
    ...CALENDAR_ACCESS,
  };
}

function googleCalendarCreateFailureMessage(reply: GoogleReply): string {
  if (reply.status === 409) {
    return 'Google Calendar already has a record with this invitation ID. No new invitation was sent. Check Calendar before preparing another invitation.';
  }
  const whole = googleFailureText(reply, Number.POSITIVE_INFINITY);
  const [link] =
    /https:\/\/console\.(?:developers|cloud)\.google\.com\/apis\/api\/calendar(?:-json)?\.googleapis\.com\/overview\?project=\d+/i.exec(
      whole,
    ) ?? [];
  if (link && /has not been used|disabled/i.test(whole)) {
    return `Google Calendar API is disabled for this app. Enable it here: ${link} Then retry the invitation. Nothing was saved or sent.`;
  }
  return `${withGoogleWords('Google Calendar could not create the invitation', reply)} Nothing was saved or sent.`;
}

function failed(reason: Reason, message: string): TaskExecution {
  return { ok: false, action: SEND_INVITE, reason, message };
}

function unconfirmed(reason: Reason, what: string): TaskExecution {
  const message = `${what} Check Calendar before starting another attempt.`;
  return { ...failed(reason, message), outcomeUnknown: true, retryable: false };
}
