/*
 * Lists meetings as rows of time, title and join button. Title and button each depend on their own
 * address, so a meeting can have both, one or neither, and both open through the same
 * openCalendarUrl handler.
 */
import type {
  AnswerContentHandlers,
  CalendarResultMeeting,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { Button } from '../../../core/controls/button.tsx';
import { opening } from './opening.ts';

export interface CalendarMeetingsListProps {
  readonly meetings: readonly CalendarResultMeeting[];
  readonly handlers: AnswerContentHandlers;
}

export function CalendarMeetingsList({ meetings, handlers }: CalendarMeetingsListProps) {
  return (
    <ul className="calendar-result-list" aria-label="Calendar meetings">
      {meetings.map((meeting) => (
        <li key={`${meeting.time} ${meeting.title}`} className="calendar-result-row">
          <span>{meeting.time}</span>
          <MeetingTitle meeting={meeting} handlers={handlers} />
          <JoinButton meeting={meeting} handlers={handlers} />
        </li>
      ))}
    </ul>
  );
}

interface MeetingProps {
  readonly meeting: CalendarResultMeeting;
  readonly handlers: AnswerContentHandlers;
}

/**
 * Without a handler, onClick stays undefined and the browser follows the href. With one, opening()
 * stops that navigation and passes the address on instead.
 */
function MeetingTitle({ meeting: { title, titleUrl }, handlers }: MeetingProps) {
  if (!titleUrl) return <strong>{title}</strong>;
  return (
    <a
      className="calendar-meeting-link"
      href={titleUrl}
      aria-label={`Open ${title}`}
      onClick={handlers.openCalendarUrl && opening(titleUrl, handlers.openCalendarUrl)}
    >
      {title}
    </a>
  );
}

/**
 * Drawn only for a meeting with a join address. The aria-label names the meeting, because the
 * visible text is the same in each row.
 */
function JoinButton({ meeting: { title, joinUrl }, handlers }: MeetingProps) {
  if (!joinUrl) return null;
  return (
    <Button
      type="button"
      size="compact"
      className="calendar-join-action"
      aria-label={`Join ${title}`}
      onClick={() => handlers.openCalendarUrl?.(joinUrl)}
    >
      Join meeting <span aria-hidden="true">↗</span>
    </Button>
  );
}
