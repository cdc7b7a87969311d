import type { Calendar } from '../../contracts/providers/calendar.ts';
import type {
  InlineJiraSetup,
  MusicOperations,
  WidgetOperations,
} from '../../contracts/providers/operations.ts';
import { standIn } from '../../page/inert-api.ts';
import type { ControllerArea } from '../page-parts.ts';
import { createPageCalendar, startCalendar } from './calendar.ts';

export interface ProvidersParts {
  readonly calendar: Calendar;
  readonly inlineJira: InlineJiraSetup;
  readonly music: MusicOperations;
  readonly widgets: WidgetOperations;
}

export const providersArea: ControllerArea<ProvidersParts> = {
  parts: {
    calendar: createPageCalendar,
    inlineJira: () =>
      standIn('inlineJira', {
        openInlineJiraSetup: () => undefined,
      }),
    music: () =>
      standIn('music', {
        playFromQuery: async () => undefined,
      }),
    widgets: (page) => ({
      showMusicExecution: () => undefined,
      showCalendarExecution(execution) {
        if (execution?.action === 'get_calendar_meetings') page.calendar.renderHome(execution);
      },
    }),
  },
  start(page) {
    if (!page.document.isInternal) startCalendar(page);
  },
};
