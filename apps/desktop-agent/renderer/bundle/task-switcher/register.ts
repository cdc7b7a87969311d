import { registerFeature } from '../core/registry.ts';
import { createTaskSwitcherChrome } from './task-switcher-chrome.tsx';
import { taskSwitcherFeature } from './task-switcher-controller.ts';
import { createTaskSwitcher } from './task-switcher-list.tsx';

registerFeature('taskSwitcher', createTaskSwitcher(document.getElementById('task-switcher-list')));
registerFeature('taskSwitcherFeature', taskSwitcherFeature);
registerFeature(
  'taskSwitcherChrome',
  createTaskSwitcherChrome({
    root: document.getElementById('task-switcher-chrome-root'),
    app: document.querySelector('.app'),
    homeSlot: document.getElementById('home-recent-tasks-slot'),
  }),
);
