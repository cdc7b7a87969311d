// The next meeting and the rest of the day, in the sidebar's popover and on Home.
import { CalendarDays } from 'lucide-preact';
import type {
  AgendaView,
  CalendarCard,
  CalendarWidgetFeature,
  MeetingView,
} from '../../../contracts/providers/calendar.ts';
import { brandText } from '../../core/brand-text.ts';
import { Button } from '../../core/controls/button.tsx';
import { surfaceState } from '../../core/surface-state.ts';
import './calendar.css';

type OpenUrl = ((url: string) => void) | undefined;

/**
 * What the place adds to a card: how it is laid out and what its buttons do.
 */
interface Place {
  readonly isHome: boolean;
  readonly openUrl: OpenUrl;
  readonly onConnect?: (() => void) | undefined;
}

/**
 * The handlers are kept in this closure and copied into each card as it is rendered. `configure`
 * therefore has to come before the first render, and a later call reaches only cards rendered
 * after it.
 */
export function createCalendarWidget(): CalendarWidgetFeature {
  const controls = surfaceState('calendar');
  let openUrl: OpenUrl;
  let onConnect: Place['onConnect'];

  return Object.freeze({
    configure(handlers) {
      openUrl = handlers.onOpenUrl;
      onConnect = handlers.onConnect;
    },
    renderPopover(card) {
      // In recovery the summary explains what to do, and an agenda header over an empty panel
      // would only be left over. Both are patched every time so that the next card brings them
      // back.
      const hidden = card.agenda.status === 'recovery';
      // Has no `onConnect`, because only Home's card offers the connection.
      const place = { isHome: false, openUrl };
      controls.patch('calendar-agenda-header', { hidden });
      controls.patch('calendar-agenda-panel', { hidden });
      controls.patch('calendar-next-meeting', { children: <NextMeetingSummary {...card} {...place} /> });
      controls.patch('calendar-agenda', { children: <CalendarAgenda {...card.agenda} {...place} /> });
    },
    renderHome(card) {
      const place = { isHome: true, openUrl, onConnect };
      controls.patch('home-next-meeting', { children: <NextMeetingSummary {...card} {...place} /> });
      controls.patch('home-calendar-agenda', { children: <CalendarAgenda {...card.agenda} {...place} /> });
    },
  } satisfies CalendarWidgetFeature);
}

/**
 * The order of the cases matters. Recovery comes first and looks the same in both places, then
 * Home's offer to connect, then Home's plain text; what remains is the popover's row with its link
 * and join button.
 */
function NextMeetingSummary({
  next,
  agenda,
  offersConnection,
  isHome,
  openUrl,
  onConnect,
}: CalendarCard & Place) {
  if (agenda.status === 'recovery') {
    return (
      <div className="calendar-recovery" role="status">
        <strong>Account verification needed</strong>
        <p>
          {brandText(
            'This device’s {{BRAND_NAME}} session is no longer valid. Verify your account to load your schedule. Your Google Calendar connection is kept.',
          )}
        </p>
        <Button type="button" variant="primary" onClick={agenda.onRecover}>
          {brandText('Verify {{BRAND_NAME}} account')}
        </Button>
      </div>
    );
  }
  // The button takes the id that the title has in the case below. Only one of the two is ever
  // rendered, so the id stays unique on Home.
  if (isHome && offersConnection) {
    return (
      <div className="home-calendar-offer">
        <CalendarDays size={16} aria-hidden="true" />
        <span>{next.time}</span>
        <Button type="button" id="home-next-title" size="compact" onClick={() => onConnect?.()}>
          {next.title}
        </Button>
      </div>
    );
  }
  if (isHome) {
    return (
      <div className="calendar-meeting-text">
        <strong id="home-next-title">{next.title}</strong>
        <small className="calendar-meeting-facts">
          <span id="home-next-time">{next.time}</span>
          <span id="home-next-meta">{next.duration}</span>
        </small>
      </div>
    );
  }
  // An empty duration is dropped here, so that no separator is left hanging after the time.
  return (
    <div className="calendar-meeting calendar-next">
      <CalendarDays aria-hidden="true" />
      <div className="calendar-meeting-text">
        <CalendarMeetingLink meeting={next} openUrl={openUrl} />
        <small>{[next.time, next.duration].filter(Boolean).join(' · ')}</small>
      </div>
      <CalendarJoinAction meeting={next} openUrl={openUrl} />
    </div>
  );
}

/**
 * The defaults serve the statuses that come without meetings or a day. Only 'ready' with at least
 * one meeting gives a list; everything else becomes a single line of text.
 */
function CalendarAgenda({ status, meetings = [], dayLabel = 'today', isHome, openUrl }: AgendaView & Place) {
  // Returning here also takes 'recovery' out of the type, so `words` needs no entry for it.
  if (status === 'recovery') return null;
  if (status === 'ready' && meetings.length > 0) {
    return (
      <ul className="calendar-meetings">
        {meetings.map((meeting, index) => (
          <li key={index} className="calendar-meeting">
            <time>{meeting.time}</time>
            <div className="calendar-meeting-text">
              <CalendarMeetingLink meeting={meeting} openUrl={openUrl} />
              {isHome && <small>{meeting.duration}</small>}
            </div>
            <CalendarJoinAction meeting={meeting} openUrl={openUrl} />
          </li>
        ))}
      </ul>
    );
  }
  // The day's name matters in the popover, which can show tomorrow: an empty card for day 1 reads
  // "Nothing else scheduled tomorrow." Home has fixed words, as it shows only today.
  const words = {
    loading: isHome ? (
      'Loading today’s calendar.'
    ) : (
      <>
        <strong>Fetching meetings</strong> Loading your schedule.
      </>
    ),
    error: 'Calendar could not be loaded.',
    empty: isHome ? 'Nothing else on your calendar today.' : `Nothing else scheduled ${dayLabel}.`,
    ready: `No other meetings ${dayLabel}.`,
  };
  return <p className={isHome ? 'home-calendar-empty' : 'agenda-empty'}>{words[status]}</p>;
}

interface MeetingProps {
  readonly meeting: MeetingView;
  readonly openUrl: OpenUrl;
}

/**
 * Without a join address the title is plain text. The `dir="auto"` lets each title set its own
 * direction, whatever the language of the page.
 */
function CalendarMeetingLink({ meeting: { title, joinUrl }, openUrl }: MeetingProps) {
  if (!joinUrl) {
    return (
      <strong dir="auto" title={title}>
        {title}
      </strong>
    );
  }
  function open(event: Event): void {
    // Without a handler the click is left to the link's own `href`. The second check is for the
    // compiler, which doesn't carry the check above into this function.
    if (!openUrl || !joinUrl) return;
    // With a handler, the browser must not follow the link as well, or the meeting would open
    // twice.
    event.preventDefault();
    openUrl(joinUrl);
  }
  return (
    <a
      className="calendar-meeting-link"
      dir="auto"
      href={joinUrl}
      title={title}
      aria-label={`Open ${title}`}
      onClick={open}
    >
      {title}
    </a>
  );
}

/**
 * Nothing is rendered for a meeting that can't be joined. The label includes the title because a
 * list may hold several buttons that all read "Join".
 */
function CalendarJoinAction({ meeting: { title, joinUrl }, openUrl }: MeetingProps) {
  if (!joinUrl) return null;
  return (
    <Button
      type="button"
      size="compact"
      className="calendar-join-action"
      aria-label={`Join ${title}`}
      onClick={() => openUrl?.(joinUrl)}
    >
      Join <span aria-hidden="true">↗</span>
    </Button>
  );
}
