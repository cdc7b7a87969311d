import type { ComposerAutocomplete } from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { standIn } from '../../../page/inert-api.ts';
import type { ControllerArea } from '../../page-parts.ts';
import { wireComposers } from './composers.ts';

export interface TasksComposerParts {
  readonly composer: ComposerAutocomplete;
}

export const tasksComposerArea: ControllerArea<TasksComposerParts> = {
  parts: {
    composer: () =>
      standIn('composer', {
        consumeHomeChoiceFor: () => undefined,
        selectedHomeChoice: () => undefined,
        resolveWorkflowForSubmission: () => undefined,
        handleComposerAutocompleteKeydown: () => undefined,
        closeComposerAutocomplete: () => undefined,
      }),
  },
  start: wireComposers,
};
