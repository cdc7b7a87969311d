import type { ChatAttachmentsFeature } from './chat-attachments.ts';
import type { ComposerAddMenuFeature } from './composer-add-menu.ts';
import type { ComposerAutocompleteFeature, ComposerAutocompleteList } from './composer-autocomplete.ts';
import type { ComposerLayoutFeature } from './composer-layout.ts';
import type { TaskComposerFeature } from './task-composer.ts';
import type { TaskStarterFeature } from './task-starter.ts';
import type {
  TaskSwitcherChromeFeature,
  TaskSwitcherControllerFeature,
  TaskSwitcherFeature,
} from './task-switcher.ts';

/** Where a person types: the Home and follow-up composers and the list of tasks beside them. */
export interface TasksComposerContract {
  features: {
    taskStarter: TaskStarterFeature;
    taskComposer: TaskComposerFeature;
    composerLayout: ComposerLayoutFeature;
    composerAddMenu: ComposerAddMenuFeature;
    composerAutocomplete: ComposerAutocompleteList;
    composerAutocompleteFeature: ComposerAutocompleteFeature;
    chatAttachments: ChatAttachmentsFeature;
    /** For another document that shows a composer. The window's own takes dropped files from the start. */
    fileDrop: { takeDroppedFiles(page: Document): () => void };
    taskSwitcher: TaskSwitcherFeature;
    taskSwitcherChrome: TaskSwitcherChromeFeature;
    taskSwitcherFeature: TaskSwitcherControllerFeature;
  };
  surfaces: {
    taskComposer:
      | 'command-form'
      | 'chat-attachments'
      | 'followup-label'
      | 'followup-queue'
      | 'followup-take-back'
      | 'command'
      | 'followup-voice'
      | 'followup-voice-mode'
      | 'chat-attachment-add'
      | 'followup-stop'
      | 'followup-send';
    taskStarter:
      | 'start-command-form'
      | 'start-chat-attachments'
      | 'start-command'
      | 'start-attachment-add'
      | 'start-voice'
      | 'start-voice-mode'
      | 'start-send';
    taskSwitcher: 'task-switcher' | 'task-switcher-list';
  };
}
