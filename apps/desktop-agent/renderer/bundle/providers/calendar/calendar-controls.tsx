/*
 * Lays out the calendar's sidebar row and the popover that opens beside it. The elements carry the
 * same surface name and an id, and the code that shows calendar states patches them by those ids,
 * so an id changed here must change there too. The texts written here are starting values: they
 * stand for a calendar whose connection is still being checked. Whether the popover is open also
 * lives in the surface, where the row's expanded state and the popover itself both read it.
 */
import { ArrowUpRight, CalendarDays, ChevronRight, RefreshCw } from 'lucide-preact';
import { brandText } from '../../core/brand-text.ts';
import { useIsShown } from '../../core/bundle-area.tsx';
import { besideSidebar } from '../../core/popover/beside-sidebar.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { surfaceState } from '../../core/surface-state.ts';
import '../utilities.css';

/**
 * Spread into the elements below so that they share one surface with `surfaceState('calendar')`.
 * The `as const` keeps the type at the literal 'calendar' instead of a plain string.
 */
const calendar = { surface: 'calendar' } as const;

/** The Calendar row of the sidebar. The calendar feature drives it and its popover through their surface. */
export function SidebarCalendar() {
  // The expanded state comes from the popover's own id and not from a click counted here, so it
  // stays right when the popover is closed by other means.
  return (
    <SurfaceButton
      {...calendar}
      id="sidebar-calendar"
      className="ui-menu-item rail-utility rail-calendar"
      title="Google Calendar"
      aria-controls="sidebar-calendar-popover"
      aria-expanded={useIsShown('calendar', 'sidebar-calendar-popover')}
    >
      <CalendarDays aria-hidden="true" />
      <span className="rail-utility-text">
        <strong>Calendar</strong>
        <SurfaceElement {...calendar} as="small" id="sidebar-calendar-status">
          Checking
        </SurfaceElement>
      </span>
      <ChevronRight className="rail-utility-end" aria-hidden="true" />
    </SurfaceButton>
  );
}

/**
 * Dismissing patches `hidden` on the surface element inside, and `useIsShown` then reads the same
 * id as not shown. There is no second flag for being open, so the popover and the row can't
 * disagree. The `hidden` on the inner element is what keeps the popover closed at the start.
 */
export function SidebarCalendarPopover() {
  return (
    <Popover
      open={useIsShown('calendar', 'sidebar-calendar-popover')}
      anchor="sidebar-calendar"
      placement={besideSidebar()}
      role="dialog"
      aria-label="Google Calendar overview"
      onDismiss={() => surfaceState('calendar').patch('sidebar-calendar-popover', { hidden: true })}
    >
      <SurfaceElement
        {...calendar}
        id="sidebar-calendar-popover"
        className="utility-popover calendar-popover sidebar-calendar-popover"
        hidden
      >
        <header>
          <span className="rail-utility-text">
            <strong>Google Calendar</strong>
            <SurfaceElement {...calendar} as="small" id="calendar-header-summary">
              Today’s schedule
            </SurfaceElement>
          </span>
          <SurfaceElement
            {...calendar}
            as="small"
            id="calendar-agenda-count"
            className="pill"
            role="status"
            aria-label="0 calendar items"
            hidden
          >
            0
          </SurfaceElement>
          <SurfaceButton
            {...calendar}
            id="calendar-refresh"
            className="ui-icon-button calendar-refresh-button"
            label="Refresh Google Calendar"
          >
            <RefreshCw aria-hidden="true" />
          </SurfaceButton>
        </header>
        <ConnectState />
        <Agenda />
        <SurfaceButton {...calendar} id="calendar-open" className="ui-button ui-button--quiet">
          Open Google Calendar
          <ArrowUpRight aria-hidden="true" />
        </SurfaceButton>
      </SurfaceElement>
    </Popover>
  );
}

/**
 * Takes turns with the connected content: `showConnection` hides the one when it shows the other.
 * The check button's `hidden` is more than looks, as `hasBegunSignIn` reads it to tell whether a
 * sign-in has begun and picks the words of the connect button by it.
 */
function ConnectState() {
  return (
    <SurfaceElement
      {...calendar}
      id="calendar-connect-state"
      className="utility-block calendar-connect-state"
      hidden
    >
      <strong>Connect Google Calendar</strong>
      <p>
        Connect to see your next meeting, daily agenda, and join links here. You’ll choose a Google account
        and review the access requested.
      </p>
      <SurfaceButton {...calendar} id="calendar-connect" className="ui-button ui-button--primary">
        Continue to Google
      </SurfaceButton>
      <SurfaceButton
        {...calendar}
        id="calendar-check-connection"
        className="ui-button ui-button--secondary calendar-check-connection"
        hidden
      >
        I’ve signed in
      </SurfaceButton>
      <SurfaceElement {...calendar} as="small" id="calendar-connect-message" role="status">
        {brandText('{{BRAND_NAME}} only reads the calendar information needed for your requests.')}
      </SurfaceElement>
    </SurfaceElement>
  );
}

/**
 * The next meeting and the agenda are left empty because the widget's `renderPopover` puts their
 * children in. The header and the panel are elements of their own so that they can be hidden while
 * an account has to be recovered, when the space for the next meeting holds the explanation. The
 * label and the button begin with the words that `showDayChoice(0)` sets.
 */
function Agenda() {
  return (
    <SurfaceElement {...calendar} id="calendar-connected-content" className="utility-block">
      <SurfaceElement {...calendar} id="calendar-next-meeting" />
      <SurfaceElement {...calendar} id="calendar-agenda-header" className="agenda-header">
        <SurfaceElement {...calendar} as="span" id="calendar-agenda-label">
          Later today
        </SurfaceElement>
        <SurfaceButton
          {...calendar}
          id="calendar-next-day"
          className="ui-button ui-button--quiet ui-button--compact calendar-day-button"
        >
          Tomorrow →
        </SurfaceButton>
      </SurfaceElement>
      <SurfaceElement {...calendar} id="calendar-agenda-panel" className="agenda-panel">
        <SurfaceElement {...calendar} id="calendar-agenda" className="calendar-agenda" />
      </SurfaceElement>
    </SurfaceElement>
  );
}
