import type { ProvidersContract } from '../../contracts/providers/contract.ts';
import type { CodexSetupHandlers } from '../../contracts/providers/setup.ts';
import { type BundleArea, useIsShown, whenFirstShown } from '../core/bundle-area.tsx';
import { feature } from '../core/registry.ts';
import { createCalendar } from './calendar/calendar.ts';
import { SidebarCalendar, SidebarCalendarPopover } from './calendar/calendar-controls.tsx';
import { createCalendarWidget } from './calendar/calendar-widget.tsx';
import { createWorkspaceAsk } from './google/workspace-access.tsx';
import { createInlineJiraSetup } from './jira/inline-setup.ts';
import { createInlineJiraForm } from './jira/setup-form.tsx';
import { createMusicWidget } from './music/music.ts';
import { MediaToggle, MusicProviderPopover, SidebarMedia } from './music/music-controls.tsx';

export const providersArea: BundleArea<ProvidersContract> = {
  features: {
    workspaceAsk: createWorkspaceAsk,
    taskInlineJira: createInlineJiraForm,
    taskInlineJiraController: () => ({
      init: (sources) => createInlineJiraSetup(sources, feature('taskInlineJira')),
    }),
    codexSetup() {
      let handlers: CodexSetupHandlers | null = null;
      return {
        configure(given) {
          handlers = given;
        },
        handlers: () => handlers,
      };
    },
    calendar: () => ({ init: createCalendar }),
    calendarWidget: createCalendarWidget,
    music: () => ({ init: createMusicWidget }),
  },
  // The controls of other providers. Each appears when the feature that drives it has shown it.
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
