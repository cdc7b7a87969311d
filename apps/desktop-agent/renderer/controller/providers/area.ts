import type { Calendar } from '../../contracts/providers/calendar.ts';
import type { MusicWidget } from '../../contracts/providers/music.ts';
import type { WidgetOperations } from '../../contracts/providers/operations.ts';
import type { InlineJiraSetup } from '../../contracts/providers/setup.ts';
import type { ControllerArea } from '../page-parts.ts';
import { createPageCalendar, startCalendar } from './calendar.ts';
import { createPageMusic, startMusic } from './music.ts';
import { configureCodexCards, createInlineJira, offerAppConnections } from './task-setup.ts';

export interface ProvidersParts {
  readonly calendar: Calendar;
  readonly inlineJira: InlineJiraSetup;
  readonly music: MusicWidget;
  readonly widgets: WidgetOperations;
}

export const providersArea: ControllerArea<ProvidersParts> = {
  parts: {
    calendar: createPageCalendar,
    music: createPageMusic,
    inlineJira: createInlineJira,
    widgets: (page) => ({
      showMusicExecution: (execution) => page.music.syncFromExecution(execution),
      showCalendarExecution(execution) {
        if (execution?.action === 'get_calendar_meetings') page.calendar.renderHome(execution);
      },
    }),
  },
  start(page) {
    if (page.document.isInternal) return;
    startCalendar(page);
    startMusic(page);
    configureCodexCards(page);
    offerAppConnections(page);
  },
};
