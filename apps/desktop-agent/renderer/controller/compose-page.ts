import {
  absentLocalAgents,
  absentMusic,
  absentOverlays,
  absentRecording,
  absentSidebar,
  absentTodos,
  absentVoice,
  absentWidgets,
  absentWorkflows,
  createAbsentAssistant,
  createAbsentBrowser,
  hideUnansweredActions,
  hideVoiceControls,
  refuseFiles,
} from './absent-areas.ts';
import { absentAutocomplete, absentVoiceInput, wireComposers } from './composers.ts';
import { configureAnswers } from './conversation/answer-handlers.ts';
import { createConversation } from './conversation/conversation.ts';
import { feature } from './feature.ts';
import { createHomeSubmission } from './home/home-submission.ts';
import { showCommittedDocument } from './navigation/committed-document.ts';
import { createNavigation } from './navigation/navigation.ts';
import { createPageAssembly, type PageParts } from './page-parts.ts';
import { createResultPresentation } from './results/result-presentation.ts';
import { showHostNotices } from './start/host-notices.ts';
import { readInternalDocument } from './start/internal-document.ts';
import { createPageTimeouts } from './start/page-timeouts.ts';
import { showPlatform } from './start/window-classes.ts';
import { createFollowUps } from './tasks/follow-ups.ts';
import { createPageStores } from './tasks/page-stores.ts';
import { createRecentTasks } from './tasks/recent-tasks.ts';
import { createStreaming } from './tasks/streaming.ts';
import { createTaskHistory } from './tasks/task-history.ts';
import { createTaskLifecycle } from './tasks/task-lifecycle.ts';
import { wireTaskOptions } from './tasks/task-options.ts';
import { createTaskOutputs } from './tasks/task-outputs.ts';
import { showTaskPhase } from './tasks/task-phase.ts';
import { createTaskPresentation } from './tasks/task-presentation.ts';
import { createTaskView } from './tasks/task-view.ts';
import { createTurns } from './tasks/turns.ts';
import { createUnsentText } from './tasks/unsent-text.ts';

/** Makes the page of its parts, from the state they share to the controller of turns that works on all of them. */
export function composePage(): PageParts {
  const { page, add } = createPageAssembly();

  const lifetime = feature('pageLifetime').create(window);
  add('document', readInternalDocument(location.search));
  add('lifetime', lifetime);
  add('schedulePageTimeout', createPageTimeouts(lifetime));
  showPlatform(document.documentElement, window.orvanBrowser?.platform, lifetime);
  lifetime.add(showHostNotices());
  lifetime.add(feature('homeActivity').start({ apiRequest: window.OrvanApi.request }));

  const stores = createPageStores();
  add('stores', stores);
  feature('workspaceView').configureState(stores.workspace);
  lifetime.add(showCommittedDocument(stores));
  lifetime.add(feature('taskExecution').bindDraftPresentation({ state: stores.task, app: stores.view.app }));

  add('sidebar', absentSidebar);
  add('overlays', {
    ...absentOverlays,
    closeTaskHistory() {
      stores.workspace.setTaskHistoryOpen(false);
      feature('taskSwitcherChrome').resetSearch();
    },
  });
  add('workflows', absentWorkflows);
  add('music', absentMusic);
  add('voice', absentVoice);
  add('todos', absentTodos);
  add('recording', absentRecording);
  add('widgets', absentWidgets);
  add('localAgents', absentLocalAgents);
  hideVoiceControls();
  hideUnansweredActions();
  refuseFiles(page);
  add('voiceInput', absentVoiceInput);
  add('composer', absentAutocomplete);
  add('browser', createAbsentBrowser(page));
  add('assistant', createAbsentAssistant(page));

  const results = createResultPresentation(page);
  add('resultFormat', results.format);
  add('billing', results.billing);
  add('conversation', createConversation(page, results.texts));

  const { navigation, documents, taskChrome } = createNavigation(page);
  add('navigation', navigation);
  add('documents', documents);

  const presentation = createTaskPresentation(page);
  add('taskView', createTaskView(page, presentation, taskChrome));
  add('taskLifecycle', createTaskLifecycle(page, presentation));
  add('history', createTaskHistory(page));
  add('outputs', createTaskOutputs(page));
  add('recentTasks', createRecentTasks(page));
  add('streaming', createStreaming(page));
  add('followUps', createFollowUps(page));
  add('unsentText', createUnsentText(page));
  add('home', createHomeSubmission(page));
  lifetime.add(showTaskPhase(page));
  add('turns', createTurns(page, results.openCommand));

  wireComposers(page);
  configureAnswers(page, results.outputCommandFromDetails);
  wireTaskOptions(page);
  const header = window.OrvanRenderer.surfaceState('taskHeader');
  lifetime.add(header.on('header-new-task', 'click', () => navigation.handleHeaderBack()));
  return page;
}
