// The events of the primary calendar, from Google's tool server where that is to be had, else from the API.
import * as v from 'valibot';

import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import {
  type AccessFailure,
  type AccessNeed,
  type GoogleAccount,
  isAccessFailure,
} from '../google/account.ts';
import { GOOGLE } from '../google/addresses.ts';
import type { GoogleMcp } from '../google/mcp.ts';
import { type GoogleReply, jsonRecordOf } from '../google/request.ts';

export type CalendarEvent = v.InferOutput<typeof Event>;

/** Google's tool server for Calendar, known to answer and bound to one account. */
export interface CalendarMcpSession {
  readonly tools: readonly string[];
  /** What the tool gave; null for an error, and for an answer that asks for a sign-in. */
  call(tool: string, args: JsonRecord, readOnly?: boolean): Promise<JsonRecord | null>;
}

export interface EventQuery {
  readonly need: AccessNeed;
  readonly timeMin: string;
  readonly timeMax: string;
  readonly timeZone?: string;
  readonly session?: CalendarMcpSession | null;
  readonly pageSize?: number;
  readonly mostPages?: number;
}

export interface EventListing {
  readonly ok: true;
  readonly events: readonly CalendarEvent[];
  readonly source: 'mcp' | 'api';
  /** The calendar's own, in which its all-day events lie. */
  readonly timeZone: string;
  /** False when there were more pages than are read. */
  readonly complete: boolean;
}

export type CalendarEvents = ReturnType<typeof createCalendarEvents>;

export function createCalendarEvents(
  account: GoogleAccount,
  mcp: GoogleMcp,
  discover: (service: string) => Promise<ProviderConnection | null>,
) {
  async function calendarMcpSession(accountEmail?: string | null): Promise<CalendarMcpSession | null> {
    const connection = await discover('google_calendar').catch(() => null);
    if (!connection || !mcp.isGoogleWorkspaceMcpConnection(connection)) return null;
    const options = { allowUnavailableFallback: true, expectedAccountEmail: accountEmail };
    const { tools: listed = [] } = await mcp.listGoogleWorkspaceMcpTools(connection, options);
    const tools = listed.map((tool) => textOf(membersOf(tool).name));
    if (!tools.includes('list_events')) return null;
    return {
      tools,
      async call(tool, args, readOnly = true) {
        const given = { calendarId: 'primary', ...args };
        const { result } = await mcp.callGoogleWorkspaceMcpTool(connection, tool, given, {
          ...options,
          readOnly,
        });
        return toolData(result);
      },
    };
  }

  /** A read that fails is never an empty list: it is Google's reply, or what the grant lacks. */
  async function listEvents(query: EventQuery): Promise<EventListing | FailedRead> {
    const { need, timeMin, timeMax, timeZone, session, pageSize = 250, mostPages = 20 } = query;
    const events: CalendarEvent[] = [];
    const tokens = new Set<string>();
    let pageToken = '';
    let zone = '';
    do {
      tokens.add(pageToken);
      const page = session ? await readMcpPage(session) : await readApiPage();
      // The two ways' page tokens do not mix.
      if (!page) return listEvents({ ...query, session: null });
      if ('failure' in page) return page;
      events.push(...page.items.map(parseEvent));
      zone = textOf(page.data.timeZone) || zone;
      pageToken = textOf(page.data.nextPageToken);
    } while (!tokens.has(pageToken) && tokens.size < mostPages);
    return { ok: true, events, source: session ? 'mcp' : 'api', timeZone: zone, complete: !pageToken };

    async function readMcpPage({ call }: CalendarMcpSession) {
      const span = { startTime: timeMin, endTime: timeMax, timeZone, orderBy: 'startTime', pageSize };
      const data = await call('list_events', { ...span, ...(pageToken && { pageToken }) }).catch(() => null);
      throwIfRequestCancelled();
      return data && Array.isArray(data.events) ? { data, items: data.events } : null;
    }

    async function readApiPage() {
      const order = { singleEvents: 'true', orderBy: 'startTime' };
      const reply = await account.request(need, GOOGLE.calendarEvents, {
        query: { timeMin, timeMax, ...order, timeZone, maxResults: String(pageSize), pageToken },
      });
      return !isAccessFailure(reply) && reply.ok && Array.isArray(reply.data.items)
        ? { data: reply.data, items: reply.data.items }
        : ({ ok: false, failure: reply } as const);
    }
  }

  /** Reads an event. Null when that fails, or when another one is given. */
  async function readEvent(
    eventId: string,
    need: AccessNeed,
    session?: CalendarMcpSession | null,
  ): Promise<CalendarEvent | null> {
    const fromApi = async () => {
      const reply = await account.request(need, `${GOOGLE.calendarEvents}/${encodeURIComponent(eventId)}`);
      return reply.ok ? reply.data : null;
    };
    const event = parseEvent(await (session?.call('get_event', { eventId }) ?? fromApi()).catch(() => null));
    return event.id === eventId ? event : null;
  }

  return Object.freeze({ calendarMcpSession, listEvents, readEvent });
}

interface FailedRead {
  readonly ok: false;
  readonly failure: GoogleReply | AccessFailure;
}

function toolData(result: unknown): JsonRecord | null {
  if (!isRecord(result) || result.isError) return null;
  if (isRecord(result.structuredContent)) return result.structuredContent;
  const words = listOf(result.content)
    .map(membersOf)
    .find(({ type }) => type === 'text');
  return jsonRecordOf(textOf(words?.text));
}

/** An event as Google tells it. Never fails: what is missing or of the wrong kind is empty. */
export function parseEvent(value: unknown): CalendarEvent {
  return v.parse(Event, value);
}

/** Whether the person whose calendar it is has declined. */
export function isDeclined({ attendees }: CalendarEvent, accountEmail: string | null): boolean {
  return attendees.some(
    ({ self, email, responseStatus }) =>
      responseStatus === 'declined' && (self || email.toLowerCase() === accountEmail),
  );
}

/** The addresses by which its video meeting is entered, as Google lists them. */
export function videoLinks({ hangoutLink, conferenceData }: CalendarEvent): string[] {
  const videos = conferenceData.entryPoints.filter(({ entryPointType }) => entryPointType === 'video');
  return [hangoutLink, ...videos.map(({ uri }) => uri)];
}

const text = v.fallback(v.pipe(v.string(), v.trim()), '');
const perhapsText = v.fallback(v.optional(v.string()), undefined);

function record<Entries extends v.ObjectEntries>(entries: Entries) {
  const absent = Object.fromEntries(Object.keys(entries).map((name) => [name, undefined]));
  return v.pipe(
    v.unknown(),
    v.transform((value): unknown => ({ ...absent, ...membersOf(value) })),
    v.object(entries),
  );
}

const list = <Item extends v.GenericSchema>(item: Item) => v.fallback(v.array(item), []);
const Time = record({ dateTime: perhapsText, date: perhapsText, timeZone: perhapsText });

const Event = record({
  id: text,
  status: text,
  eventType: text,
  summary: text,
  description: text,
  location: text,
  transparency: text,
  htmlLink: text,
  hangoutLink: text,
  start: Time,
  end: Time,
  attendees: list(
    record({ email: text, displayName: text, responseStatus: text, self: v.fallback(v.boolean(), false) }),
  ),
  conferenceData: record({
    entryPoints: list(record({ entryPointType: text, uri: text })),
    createRequest: record({ status: record({ statusCode: text }) }),
  }),
});
