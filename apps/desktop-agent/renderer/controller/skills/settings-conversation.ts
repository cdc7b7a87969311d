import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { agentNameForExecution } from '../tasks/contract.ts';

/** Lets the Ask panel hold the conversation about the settings on screen. */
export function connectSettingsAsk(page: PageParts): void {
  const { task, view } = page.stores;
  const controls = window.OrvanRenderer.surfaceState('browserAssistantPanel');
  const isWorking = () => task.resources.workspaceTurns.has(task.snapshot().currentTaskId ?? '');

  function draw(draft: string): void {
    const { currentTaskId, currentExecution } = task.snapshot();
    const working = isWorking();
    const messages = page.conversation.currentConversationSnapshot();
    const streamingText = page.conversation.conversationMessages().find((one) => one.isLiveStreaming)?.text;
    view.app?.classList.add('is-browser-assistant-open');
    feature('browserAskControl').setPresentation({
      toolbarVisible: true,
      available: true,
      visible: true,
      settings: true,
    });
    controls.patch('browser-assistant-panel', { hidden: false });
    controls.patch('browser-assistant-workflow', { hidden: true });
    controls.patch('browser-assistant-task-action', { hidden: true });
    controls.patch('browser-assistant-empty', { hidden: messages.length > 0 });
    controls.patch('browser-assistant-empty-heading', { children: 'How can I help with these settings?' });
    controls.patch('browser-assistant-command', { placeholder: 'Describe a settings change…' });
    page.askComposer.show(draft, working);
    page.askPanel.show(messages, {
      taskId: currentTaskId ?? '',
      agentName: agentNameForExecution(currentExecution),
      ...(working && { streamingText: streamingText ?? '' }),
    });
  }

  feature('settingsAsk').init({
    app: view.app,
    input: page.askPanel.field,
    getTaskId: () => task.snapshot().currentTaskId ?? '',
    isWorking,
    stop: () => page.turns.stopWorkspaceGeneration(),
    runTurn: (text, options) => page.turns.runAgentTurn(text, options),
    subscribeTask: task.subscribe,
    subscribeMessages: feature('conversation').subscribe,
    draw,
    restore: () => page.assistant.syncBrowserComposerOverlay(),
    attachments: feature('chatAttachments'),
    voiceInput: page.voiceInput,
  });
  feature('agentPreferences').configureConversation(() => page.assistant.syncBrowserComposerOverlay());
}
