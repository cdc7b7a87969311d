import type { ProvidersContract } from '../../contracts/providers/contract.ts';
import { type BundleArea, stub, useIsShown, whenFirstShown } from '../core/bundle-area.tsx';
import { SidebarCalendar, SidebarCalendarPopover } from './calendar-controls.tsx';
import { MediaToggle, MusicProviderPopover, SidebarMedia } from './music-controls.tsx';

export const providersArea: BundleArea<ProvidersContract> = {
  features: {
    googleConnectionsController: stub,
    taskInlineJira: stub,
    taskInlineJiraController: stub,
    codexSetup: stub,
    calendar: stub,
    calendarWidget: stub,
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
