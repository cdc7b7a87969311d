/*
 * Brings together the interfaces for the places where a person types and for the task list beside
 * them. Each comes from its own module, except that the task switcher's three share one and the
 * two autocomplete keys are `PendingFeature`.
 */
import type { ChatAttachmentsFeature } from './chat-attachments.ts';
import type { ComposerAddMenuFeature } from './composer-add-menu.ts';
import type { ComposerLayoutFeature } from './composer-layout.ts';
import type { PendingFeature } from './pending-feature.ts';
import type { TaskComposerFeature } from './task-composer.ts';
import type { TaskStarterFeature } from './task-starter.ts';
import type {
  TaskSwitcherChromeFeature,
  TaskSwitcherControllerFeature,
  TaskSwitcherFeature,
} from './task-switcher.ts';

/** Where a person types: the Home and follow-up composers and the list of tasks beside them. */
export interface ComposerFeatures {
  taskStarter: TaskStarterFeature;
  taskComposer: TaskComposerFeature;
  composerLayout: ComposerLayoutFeature;
  composerAddMenu: ComposerAddMenuFeature;
  composerAutocomplete: PendingFeature;
  composerAutocompleteFeature: PendingFeature;
  composerWriting: PendingFeature;
  chatAttachments: ChatAttachmentsFeature;
  taskSwitcher: TaskSwitcherFeature;
  taskSwitcherChrome: TaskSwitcherChromeFeature;
  /**
   * The key ends in `Feature` but the type is the controller's. A global takes its name from the
   * key, so this one would be `OrvanTaskSwitcherFeature`, whatever the interface is called.
   */
  taskSwitcherFeature: TaskSwitcherControllerFeature;
}
