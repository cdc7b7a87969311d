// What stands around the AI when a meeting is prepared: who is from outside, what may be sent out, how the brief reads.
import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import {
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import type { CalendarMeeting } from '#shared/integrations/calendar.ts';
import type { ReportSection } from '#shared/policy/report-presentation.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';
import { requireReportPresentation } from '../hosted/policy/report-presentation.ts';

type PolicyReader = Pick<ProductPolicy, 'getDesktopProductPolicy'>;

export interface Attendee {
  readonly name: string;
  readonly email: string;
  readonly domain: string;
}

/** How the user's own people are told from others. */
export interface Insiders {
  readonly currentUserEmail?: unknown;
  readonly internalDomains?: unknown;
}

const trimmed = (value: unknown) => textOf(value).trim();
const lowered = (value: unknown) => trimmed(value).toLowerCase();

export function meetingPolicy(productPolicy: PolicyReader) {
  const policy = productPolicy.getDesktopProductPolicy()?.meetingPreparation;
  if (!policy) throw policyUnavailable('Refresh product policy before preparing a meeting.');
  return policy;
}

function attendeeOf(value: unknown): Attendee {
  const given = isRecord(value) ? value : { email: value };
  const email = lowered(given.email);
  const words = email
    .replace(/@.*/, '')
    .split(/[._+-]+/)
    .filter(Boolean);
  const name = words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ');
  const domain = /^[^\s@]+@(?:www\.)?([^\s@]+)$/.exec(email)?.[1] ?? '';
  return {
    name: trimmed(given.name ?? given.displayName) || name,
    email,
    domain: lowered(given.domain) || domain,
  };
}

/**
 * Whether a guest is a person. A booked room is listed as a guest, and a shared calendar as who has called
 * the meeting.
 */
const isPerson = ({ domain }: Attendee) => !domain.endsWith('.calendar.google.com');

/** The guests from outside the person's organisation. Nobody, where nothing tells who is inside. */
export function findExternalAttendees(
  meeting: JsonRecord,
  insiders: Insiders,
  policy: PolicyReader,
): Attendee[] {
  const user = attendeeOf(insiders.currentUserEmail || meeting.currentUserEmail);
  const internal = listOf(insiders.internalDomains).flatMap(
    (one) => lowered(one).replace(/^(@|www\.)/, '') || [],
  );
  if (user.domain && !meetingPolicy(policy).publicEmailDomains.includes(user.domain))
    internal.push(user.domain);
  if (!user.email && internal.length === 0) return [];
  return [...listOf(meeting.attendees), meeting.organizer]
    .map(attendeeOf)
    .filter(isPerson)
    .filter(({ email }, place, all) => all.findIndex((other) => other.email === email) === place)
    .filter(({ email, domain }) => email && domain && email !== user.email && !internal.includes(domain));
}

export function selectNextExternalMeeting(
  meetings: readonly unknown[],
  insiders: Insiders,
  policy: PolicyReader,
) {
  for (const meeting of meetings.map(membersOf)) {
    const externalAttendees = findExternalAttendees(meeting, insiders, policy);
    if (externalAttendees.length > 0) return { ...meeting, externalAttendees };
  }
  return null;
}

/** What may be sent out of attendees: a name and a company's domain, never an address. */
export function publicResearchSubjects(attendees: unknown, policy: PolicyReader) {
  const subjects = listOf(attendees)
    .map(attendeeOf)
    .filter(({ name, domain }) => name || domain)
    .map(({ name, domain }) => ({ name: name || 'Unknown attendee', companyDomain: domain || null }));
  const keys = subjects.map(({ name, companyDomain }) => `${name.toLowerCase()}:${companyDomain}`);
  return subjects
    .filter((_subject, place) => keys.indexOf(keys[place]!) === place)
    .slice(0, meetingPolicy(policy).researchSubjectLimit);
}

const entries = (list: unknown) =>
  listOf(list).flatMap((entry) => trimmed(isRecord(entry) ? entry.text || entry.summary : entry) || []);

const SECTION_LINES: Readonly<Record<ReportSection['kind'], (value: unknown) => string[]>> = {
  paragraph: (text) => entries([text]),
  list: (list) => entries(list).map((entry) => `- ${entry}`),
  ordered: (list) => entries(list).map((entry, place) => `${place + 1}. ${entry}`),
  sources: (list) =>
    listOf(list as Unread<readonly { title: string; url: string; supports?: string }[]>)
      .map(membersOf)
      .filter(({ url }) => /^https:\/\//i.test(textOf(url)))
      .map(({ url, title, supports }) => {
        const label = textOf(title || url)
          .replace(/[[\]]/g, '')
          .trim();
        return `- [${label}](${url})${supports ? ` — ${supports}` : ''}`;
      }),
};

/** Which meeting a brief is for, and on which day, whether or not its writer says so. */
export function asInCalendar(meeting: unknown) {
  const { title, startAt, location }: UnreadMembers<CalendarMeeting> = membersOf(meeting);
  const start = textOf(startAt);
  const day = { weekday: 'long', month: 'long', day: 'numeric' } as const;
  const startsAt = start.includes('T')
    ? new Date(start).toLocaleString('en-US', { ...day, hour: 'numeric', minute: '2-digit' })
    : start && new Date(start).toLocaleDateString('en-US', { ...day, timeZone: 'UTC' });
  return { meetingTitle: textOf(title), startsAt, location: textOf(location) };
}

/** Its title, time and place may also stand there as in the calendar. */
type Brief = ReplyForms['composeMeetingBriefWithAI']['data'] & {
  readonly meetingTitle?: string;
  readonly startsAt?: string;
  readonly location?: string;
};

export function formatMeetingBriefMarkdown(brief: UnreadMembers<Brief>, policy: PolicyReader): string {
  const { titlePrefix, titleFallback, sections } = requireReportPresentation(policy, 'meetingBrief');
  const parts = [
    `## ${titlePrefix} ${trimmed(brief.meetingTitle || brief.title || titleFallback)}`,
    entries([brief.startsAt || brief.time, brief.location]).join(' · '),
    trimmed(brief.objective),
    ...sections.map(({ field, kind, heading }) => {
      const lines = SECTION_LINES[kind](brief[field]);
      return lines.length > 0 && [`### ${heading}`, ...lines].join('\n');
    }),
  ];
  return parts.filter(Boolean).join('\n\n');
}
