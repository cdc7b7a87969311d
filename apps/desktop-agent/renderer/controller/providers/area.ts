import type { MusicOperations, WidgetOperations } from '../../contracts/providers/operations.ts';
import { standIn } from '../../page/inert-api.ts';
import type { ControllerArea } from '../page-parts.ts';

export interface ProvidersParts {
  readonly music: MusicOperations;
  readonly widgets: WidgetOperations;
}

export const providersArea: ControllerArea<ProvidersParts> = {
  parts: {
    music: () =>
      standIn('music', {
        playFromQuery: async () => undefined,
      }),
    widgets: () =>
      standIn('widgets', {
        showMusicExecution: () => undefined,
        showCalendarExecution: () => undefined,
      }),
  },
};
