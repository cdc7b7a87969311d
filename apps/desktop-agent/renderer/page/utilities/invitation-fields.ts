import type { SettledInvite } from '#shared/ai/replies/forms.ts';
import { type JsonRecord, listOf, textOf, type UnreadMembers } from '#shared/checks.ts';
import { listedEmailAddresses } from '#shared/text/email-address.ts';
import { isTimeZoneName } from '#shared/time-zone.ts';
import type { ApprovalField } from '../../contracts/tasks/conversation/task-inline-approval.ts';

/** The details of an invitation, under the names that the AI settles them by. */
export type InvitationDetails = UnreadMembers<SettledInvite>;

/**
 * The details of an invitation that the user may correct. Given the inputs of an automation's step, only those
 * that the step takes straight from the automation's input of the same name.
 */
export function calendarInviteEditFields(
  invitation: InvitationDetails,
  stepInputs?: JsonRecord,
): ApprovalField[] {
  const { title, attendees, durationMinutes, description, addGoogleMeet } = invitation;
  const fields: ApprovalField[] = [
    { name: 'title', label: 'Meeting', value: textOf(title), required: true },
    {
      name: 'attendees',
      label: 'Guests’ email addresses',
      value: Array.isArray(attendees) ? listOf(attendees).join(', ') : textOf(attendees),
      required: true,
      validate: (value) => listedEmailAddresses(String(value)).length > 0,
      error: 'Enter valid guest email addresses, separated by commas.',
    },
    {
      name: 'startsAt',
      label: 'Date and time',
      type: 'datetime-local',
      value: calendarInviteLocalDateTime(invitation),
      required: true,
    },
    {
      name: 'timeZone',
      label: 'Time zone',
      value: zoneOf(invitation),
      required: true,
      validate: (value) => isTimeZoneName(String(value).trim()),
      error: 'Enter a valid time zone, such as Asia/Kolkata or America/New_York.',
    },
    {
      name: 'durationMinutes',
      label: 'Duration (minutes)',
      type: 'number',
      value: Number(durationMinutes) || '',
      required: true,
      min: 1,
      max: 1440,
    },
    { name: 'description', label: 'Description', type: 'textarea', value: textOf(description) },
    {
      name: 'addGoogleMeet',
      label: 'Add a Google Meet link',
      type: 'checkbox',
      value: addGoogleMeet === true,
    },
  ];
  return fields.filter(({ name }) => !stepInputs || stepInputs[name] === `$inputs.${name}`);
}

/** The start on the clocks of the invitation's zone, as a date-and-time field takes it. */
function calendarInviteLocalDateTime(invitation: InvitationDetails): string {
  const start = textOf(invitation.startsAt);
  const hasZone = /(?:Z|[+-]\d\d:?\d\d)$/.test(start);
  return hasZone ? localDateTime(Date.parse(start), zoneOf(invitation)) : start.slice(0, 16);
}

function zoneOf({ timeZone, timezone }: InvitationDetails): string {
  return textOf(timeZone || timezone) || Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** Empty for a zone or a time that does not exist. */
function localDateTime(time: number, timeZone: string): string {
  try {
    // Swedish writes dates the way the field reads them.
    const format = new Intl.DateTimeFormat('sv-SE', { timeZone, dateStyle: 'short', timeStyle: 'short' });
    return format.format(time).replace(' ', 'T');
  } catch {
    return '';
  }
}
