import type { TasksComposerContract } from '../../../contracts/tasks/composer/contract.ts';
import type { BundleArea } from '../../core/bundle-area.tsx';
import { feature } from '../../core/registry.ts';
import { createComposerAutocomplete } from '../autocomplete/autocomplete.ts';
import { createAutocompleteList } from '../autocomplete/autocomplete-list.tsx';
import { taskComposer } from '../follow-up-notice.ts';
import { createTaskSwitcherChrome } from '../switcher/task-switcher-chrome.tsx';
import { taskSwitcherFeature } from '../switcher/task-switcher-controller.ts';
import { createTaskSwitcher } from '../switcher/task-switcher-list.tsx';
import { TaskSwitcherShell } from '../switcher/task-switcher-shell.tsx';
import { mountComposerAddMenu } from './add-menu.tsx';
import { composerLayout } from './composer-layout.ts';
import { takeDroppedFiles } from './file-drop.ts';
import { chatAttachments } from './page-attachments.ts';
import { TaskComposer } from './task-composer.tsx';
import { createTaskStarter } from './task-starter-feature.tsx';

export const tasksComposerArea: BundleArea<TasksComposerContract> = {
  features: {
    taskStarter: () => createTaskStarter(document.getElementById('task-starter-root')),
    taskComposer: () => taskComposer,
    composerLayout: () => composerLayout,
    composerAddMenu: () => mountComposerAddMenu(document),
    composerAutocomplete: createAutocompleteList,
    composerAutocompleteFeature: () => ({
      init: (sources) => createComposerAutocomplete(sources, feature('composerAutocomplete')),
    }),
    chatAttachments: () => chatAttachments,
    fileDrop: () => ({ takeDroppedFiles: (page) => takeDroppedFiles(page, chatAttachments) }),
    taskSwitcher: () => createTaskSwitcher(document.getElementById('task-switcher-list')),
    taskSwitcherChrome: () =>
      createTaskSwitcherChrome({
        root: document.getElementById('task-switcher-chrome-root'),
        app: document.querySelector('.app'),
        homeSlot: document.getElementById('home-recent-tasks-slot'),
      }),
    taskSwitcherFeature: () => taskSwitcherFeature,
  },
  islands: { 'task-composer': TaskComposer, 'task-switcher-shell': TaskSwitcherShell },
  atStart: ['taskStarter'],
  start: (lifetime) => lifetime.add(takeDroppedFiles(document, chatAttachments)),
};
