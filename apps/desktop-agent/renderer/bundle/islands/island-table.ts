import { HomeFeedback } from '../home/home-feedback.tsx';
import { HomeGreeting } from '../home/home-greeting.tsx';
import { HomeTasksCard } from '../home/home-tasks-card.tsx';
import { TasksPage } from '../home/tasks-page.tsx';
import { UpNextCard } from '../home/up-next-card.tsx';
import { AssistantDock, VoiceDockButton, VoiceDockStatus } from './assistant-dock.tsx';
import { AssistantPreview } from './assistant-preview.tsx';
import { BROWSER_CHROME } from './browser-chrome.tsx';
import { BackButton, ForwardButton } from './history-buttons.tsx';
import type { IslandTable } from './mount-islands.tsx';
import { TaskComposer } from './task-composer.tsx';
import { TaskHeader } from './task-header.tsx';
import { TaskSwitcherShell } from './task-switcher-shell.tsx';
import { TaskUtilities } from './task-utilities.tsx';
import { CloseButton, MaximizeButton, MinimizeButton } from './window-controls.tsx';

/** An area joins with a line of its own, in the order of the island keys. */
export const ISLAND_MOUNT_TABLE: IslandTable = Object.freeze([
  ['browser-back', BackButton],
  ['browser-forward', ForwardButton],
  ['mac-window-close', CloseButton],
  ['mac-window-minimize', MinimizeButton],
  ['mac-window-maximize', MaximizeButton],
  ['task-switcher-shell', TaskSwitcherShell],
  ...BROWSER_CHROME,
  ['home-greeting', HomeGreeting],
  ['home-feedback', HomeFeedback],
  ['home-tasks', HomeTasksCard],
  ['task-queue', TasksPage],
  ['task-utilities', TaskUtilities],
  ['task-composer', TaskComposer],
  ['assistant-dock', AssistantDock],
  ['assistant-preview', AssistantPreview],
  ['task-header', TaskHeader],
  ['home-calendar-card', UpNextCard],
  ['voice-mode-dock', VoiceDockButton],
  ['voice-mode-dock-status', VoiceDockStatus],
]);
