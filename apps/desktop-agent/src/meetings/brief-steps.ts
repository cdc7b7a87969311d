// The steps with which a workflow gathers what a meeting brief is made of.

import { listOf, membersOf } from '#shared/checks.ts';
import type { CalendarMeetingsResult } from '#shared/integrations/calendar.ts';
import type { OutputOf } from '#shared/skills/skill-values.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import type { ActionExecutors } from '../turns/executors/action-executor.ts';
import { meetingPolicy, selectNextExternalMeeting } from './meeting-brief.ts';

/** The result when the guests are unknown. Calendar's own page names none of the meetings that it shows. */
const unknownGuests = (action: ActionName): TaskExecution => ({
  ok: false,
  action,
  reason: 'calendar_guests_unknown',
  message:
    'Google Calendar’s page doesn’t tell who comes to your meetings. Connect Google Calendar in Preferences → Connections, and ask for the brief again.',
});

export function createBriefSteps(
  services: () => Pick<RuntimeServices, 'agentTurnCore' | 'productPolicy'>,
): ActionExecutors {
  return {
    async get_external_calendar_meeting({ action, parameters, browserRuntime, turn }) {
      const { agentTurnCore, productPolicy } = services();
      const { maxLookaheadDays, meetingsPerDay } = meetingPolicy(productPolicy);
      for (let dayOffset = 0; dayOffset <= maxLookaheadDays; dayOffset++) {
        const query = { scope: 'day', dayOffset };
        const day = await agentTurnCore.runKnownAction(browserRuntime, 'get_calendar_meetings', query, turn);
        if (!day.ok) return day;
        const { meetings = [], accounts = [], source }: Omit<CalendarMeetingsResult, 'cache'> = day;
        if (source === 'browser' && meetings.length > 0) return unknownGuests(action);
        const coming = meetings
          .filter(({ endAt }) => !(Date.parse(endAt ?? '') < Date.now()))
          .slice(0, meetingsPerDay);
        const insiders = { currentUserEmail: accounts[0], ...parameters };
        const meeting = selectNextExternalMeeting(coming, insiders, productPolicy);
        if (!meeting) continue;
        const output: OutputOf<'get_external_calendar_meeting'> = {
          meeting,
          externalAttendees: meeting.externalAttendees,
        };
        return { ok: true, action, output, message: 'Found your next meeting with people from outside.' };
      }
      const message = `No meeting with people from outside was found in the next ${maxLookaheadDays} days.`;
      return { ok: false, action, reason: 'external_meeting_not_found', message };
    },

    /** Sums up the mail with the guests. A brief can do without that, and then says that it is missing. */
    async get_meeting_conversation_context({ action, parameters, browserRuntime }) {
      const addresses = listOf(parameters.externalAttendees).flatMap((one) => membersOf(one).email || []);
      const instructions = `Sum up my most recent mail with ${addresses.join(', ')}: topics, promises and open questions.`;
      const read =
        addresses.length > 0
          ? await services().agentTurnCore.runKnownAction(browserRuntime, 'connected_app_read', {
              service: 'gmail',
              instructions,
            })
          : null;
      const message = read?.ok ? read.message : 'Earlier conversations could not be read from Gmail.';
      const output: OutputOf<'get_meeting_conversation_context'> = {
        available: read?.ok === true,
        summary: message,
      };
      return { ok: true, action, message, output };
    },
  };
}
