import { CalendarCheck, CalendarClock } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { isNumberWithin, listOf, membersOf, textOf } from '#shared/checks.ts';
import { wholeDaysInWords } from '#shared/integrations/calendar.ts';
import type { InvitationDetails } from '../../../../page/utilities/invitation-fields.ts';
import { calendarEventStart, formatMoment } from './calendar-event-start.ts';

export type InvitationField =
  'title' | 'startsAt' | 'durationMinutes' | 'attendees' | 'description' | 'addGoogleMeet';
/** With what the calendar says of it. */
type Invitation = InvitationDetails & {
  readonly [Name in
    | 'accountEmail'
    | 'calendarUrl'
    | 'meetingUrl'
    | 'conferenceStatus'
    | 'conflicts']?: unknown;
};
type ShowValue = (field: InvitationField, content: ComponentChildren) => ComponentChildren;

export interface CalendarInvitationCardProps {
  readonly event: unknown;
  readonly sent?: boolean;
  /** Wraps each value of an invitation that is not sent yet. */
  readonly renderValue?: ShowValue;
  /** The field whose editor stands in the place of its value. */
  readonly editingField?: InvitationField;
  readonly renderEditor?: (field: InvitationField) => ComponentChildren;
}

/** A meeting's invitation, before and after it was sent. */
export function CalendarInvitationCard(props: CalendarInvitationCardProps) {
  const { event, sent = false, editingField, renderEditor } = props;
  const renderValue = sent ? undefined : props.renderValue;
  const show: ShowValue = (field, content) => {
    if (!content) return null;
    return (
      <div>{field === editingField ? renderEditor?.(field) : (renderValue?.(field, content) ?? content)}</div>
    );
  };
  const invitation: Invitation = membersOf(event);
  const Icon = sent ? CalendarCheck : CalendarClock;
  const calendarUrl = urlOn('calendar.google.com', invitation.calendarUrl);
  const meetingUrl = urlOn('meet.google.com', invitation.meetingUrl);
  const attendees = listOf(invitation.attendees).map(textOf);
  const conflicts = listOf(invitation.conflicts).map(membersOf);
  const title = textOf(invitation.title) || 'Calendar invitation';
  const zone = textOf(invitation.timeZone);
  return (
    <section
      className="calendar-event-details"
      aria-label={sent ? 'Sent calendar invitation' : 'Review calendar invitation'}
    >
      <header>
        <Icon size={18} aria-hidden="true" />
        <small className={sent ? 'calendar-event-sent' : undefined}>
          {sent ? 'Invitation sent' : 'Review invitation'}
        </small>
        {editingField === 'title' ? (
          <div className="calendar-event-title-editor">{renderEditor?.('title')}</div>
        ) : (
          <h3 aria-level={2}>{renderValue?.('title', title) ?? title}</h3>
        )}
      </header>
      <dl>
        {row('When', when(invitation, sent, meetingUrl, show))}
        {row('Guests', show('attendees', lines(attendees)))}
        {row('From', textOf(invitation.accountEmail))}
        {conflicts.length > 0 &&
          row(
            'Calendar overlap',
            <>
              {lines(
                conflicts.map(
                  (busy) =>
                    wholeDaysInWords(busy, zone) ||
                    [busy.startsAt, busy.endsAt]
                      .map((moment) => formatMoment(moment, zone) ?? 'Time unavailable')
                      .join(' – '),
                ),
              )}
              <p>Approve only if you want to schedule this overlapping meeting anyway.</p>
            </>,
          )}
        {sent && !meetingUrl && row('Google Meet', conferenceNote(invitation.conferenceStatus))}
        {sent && row('Event', calendarUrl && outsideLink(calendarUrl, 'Open in Calendar ↗'))}
      </dl>
      {Boolean(invitation.description || renderValue) && (
        <details open={Boolean(invitation.description)}>
          <summary>Description</summary>
          <div className="action-review-text">
            {show('description', textOf(invitation.description) || 'Add a description')}
          </div>
        </details>
      )}
    </section>
  );
}

function when(invitation: Invitation, sent: boolean, meetingUrl: string, show: ShowValue): ComponentChildren {
  const start = calendarEventStart(invitation);
  const { durationMinutes: minutes, timeZone, addGoogleMeet } = invitation;
  const duration = isNumberWithin(minutes, Number.MIN_VALUE, Number.MAX_VALUE)
    ? [`${minutes} minutes`, textOf(timeZone)].filter(Boolean).join(' · ')
    : '';
  if (!start && !duration) return null;
  return (
    <>
      {show('startsAt', start)}
      {show('durationMinutes', duration)}
      {show('addGoogleMeet', !sent && Boolean(addGoogleMeet) && !meetingUrl && 'Google Meet included')}
      {meetingUrl && outsideLink(meetingUrl, 'Join meeting ↗')}
    </>
  );
}

function row(term: string, description: ComponentChildren) {
  if (!description) return null;
  return (
    <div key={term}>
      <dt>{term}</dt>
      <dd>{description}</dd>
    </div>
  );
}

function lines(texts: readonly unknown[]): ComponentChildren {
  const shown = texts.filter((text) => typeof text === 'string' && text);
  return shown.length > 0 && shown.map((text) => <div key={text}>{textOf(text)}</div>);
}

function conferenceNote(status: unknown): string {
  if (!status) return '';
  return status === 'pending'
    ? 'Google is still preparing the meeting link. Check the event in Calendar shortly.'
    : 'The invitation was sent, but Google did not provide a meeting link. Open the event in Calendar to add one.';
}

function outsideLink(url: string, label: string) {
  return (
    <a href={url} target="_blank" rel="noreferrer">
      {label}
    </a>
  );
}

/**
 * An address if it is on this host, else the empty text. An invitation comes from outside: its links lead
 * where they say or nowhere.
 */
function urlOn(host: string, value: unknown): string {
  const url = URL.parse(textOf(value));
  const isShown = url?.protocol === 'https:' && url.hostname === host && !url.username && !url.password;
  return isShown ? url.href : '';
}
