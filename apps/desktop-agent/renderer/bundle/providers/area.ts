import type { ProvidersContract } from '../../contracts/providers/contract.ts';
import { type BundleArea, stub, useIsShown, whenFirstShown } from '../core/bundle-area.tsx';
import { createCalendar } from './calendar/calendar.ts';
import { SidebarCalendar, SidebarCalendarPopover } from './calendar/calendar-controls.tsx';
import { createCalendarWidget } from './calendar/calendar-widget.tsx';
import { createWorkspaceAsk } from './google/workspace-access.tsx';
import { MediaToggle, MusicProviderPopover, SidebarMedia } from './music-controls.tsx';

export const providersArea: BundleArea<ProvidersContract> = {
  features: {
    workspaceAsk: createWorkspaceAsk,
    taskInlineJira: stub,
    taskInlineJiraController: stub,
    codexSetup: stub,
    calendar: () => ({ init: createCalendar }),
    calendarWidget: createCalendarWidget,
    music: stub,
  },
  // Each appears when the feature that drives it has shown it.
  islands: {
    'sidebar-media': whenFirstShown(SidebarMedia, () => useIsShown('music', 'sidebar-media')),
    'media-toggle': whenFirstShown(MediaToggle, () => useIsShown('music', 'media-toggle')),
    'music-provider-popover': whenFirstShown(MusicProviderPopover, () =>
      useIsShown('music', 'music-provider-popover'),
    ),
    'sidebar-calendar': whenFirstShown(SidebarCalendar, () => useIsShown('calendar', 'sidebar-calendar')),
    'sidebar-calendar-popover': whenFirstShown(SidebarCalendarPopover, () =>
      useIsShown('calendar', 'sidebar-calendar'),
    ),
  },
};
