import type {
  ConversationOperations,
  StreamingOperations,
  TaskHistoryServices,
} from '../../contracts/tasks/conversation/operations.ts';
import type { TaskOutputs } from '../../contracts/tasks/conversation/task-output.ts';
import type { TaskLifecycleOperations, TaskViewOperations } from '../../contracts/tasks/operations.ts';
import type { FollowUpQueue } from '../../contracts/tasks/task-execution.ts';
import type { TaskExecutionController } from '../../contracts/tasks/task-execution-controller.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';
import { type TasksComposerParts, tasksComposerArea } from './composer/area.ts';
import { createConversation } from './conversation/conversation.ts';
import { followProposals } from './conversation/decided-proposals.ts';
import { type ConversationChanges, createConversationChanges } from './conversation-changes.ts';
import { createFollowUps } from './follow-ups.ts';
import { createRecentTasks, type RecentTasks } from './recent-tasks.ts';
import { type TasksResultsParts, tasksResultsArea } from './results/area.ts';
import { createStreaming } from './streaming.ts';
import { createTaskHistory } from './task-history.ts';
import { createTaskLifecycle } from './task-lifecycle.ts';
import { wireTaskOptions } from './task-options.ts';
import { createTaskOutputs } from './task-outputs.ts';
import { showTaskPhase } from './task-phase.ts';
import { createTaskPresentation } from './task-presentation.ts';
import { createTaskView } from './task-view.ts';
import { createTurns } from './turns.ts';
import { createUnsentText, type UnsentText } from './unsent-text.ts';
import { createWebsiteQuestionTask, type WebsiteQuestionTask } from './website-question.ts';

interface OwnParts {
  readonly taskPresentation: ReturnType<typeof createTaskPresentation>;
  readonly taskView: TaskViewOperations;
  readonly taskLifecycle: TaskLifecycleOperations;
  readonly conversation: ConversationOperations;
  readonly history: TaskHistoryServices;
  readonly outputs: TaskOutputs;
  readonly conversationChanges: ConversationChanges;
  readonly recentTasks: RecentTasks;
  readonly streaming: StreamingOperations;
  readonly followUps: FollowUpQueue;
  readonly unsentText: UnsentText;
  readonly websiteQuestion: WebsiteQuestionTask;
  readonly turns: TaskExecutionController;
}

export interface TasksParts extends OwnParts, TasksComposerParts, TasksResultsParts {}

export const tasksArea: ControllerArea<OwnParts> = {
  rooms: [tasksComposerArea, tasksResultsArea],
  parts: {
    taskPresentation: createTaskPresentation,
    taskView: (page) => createTaskView(page, page.taskPresentation, page.moves.taskChrome),
    taskLifecycle: (page) => createTaskLifecycle(page, page.taskPresentation),
    conversation: (page) => createConversation(page, page.results.structured),
    history: createTaskHistory,
    outputs: createTaskOutputs,
    conversationChanges: createConversationChanges,
    recentTasks: createRecentTasks,
    streaming: createStreaming,
    followUps: createFollowUps,
    unsentText: createUnsentText,
    websiteQuestion: createWebsiteQuestionTask,
    turns: (page) => createTurns(page, page.results.openCommand),
  },
  atStart: [
    'conversation',
    'taskView',
    'taskLifecycle',
    'history',
    'outputs',
    'recentTasks',
    'streaming',
    'followUps',
    'unsentText',
    'turns',
    'websiteQuestion',
  ],
  overlays: (page) => ({
    closeTaskHistory() {
      page.stores.workspace.setTaskHistoryOpen(false);
      feature('taskSwitcherChrome').resetSearch();
    },
  }),
  start(page) {
    const { lifetime, stores } = page;
    lifetime.add(
      feature('taskExecution').bindDraftPresentation({ state: stores.task, app: stores.view.app }),
    );
    lifetime.add(showTaskPhase(page));
    wireTaskOptions(page);
    followProposals(page);
    const header = window.OrvanRenderer.surfaceState('taskHeader');
    lifetime.add(header.on('header-new-task', 'click', () => page.navigation.handleHeaderBack()));
  },
};
