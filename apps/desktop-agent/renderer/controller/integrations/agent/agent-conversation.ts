// The task in which the connection agent talks with the user, and keeps how far it has come.
import type { KnownAgentId } from '#shared/catalog/known-ids.ts';
import { isOneOf, listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { FoundMcpServer, SiteMcpConnectionStatus } from '#shared/providers/site-access.ts';
import type { WebsiteSource, WebsiteSuggestion } from '../../../contracts/core/orvan-dialog.ts';
import type { AuthorizationPage, ConnectionTaskOptions } from '../../../contracts/integrations/connecting.ts';
import type { TaskInputAnswer, TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { agentBriefForCatalogAgent } from '../../tasks/contract.ts';
import { openSignIn } from '../authorization.ts';

/** Suggestions of the address box that search or ask. */
const NO_WEBSITES: readonly WebsiteSource[] = ['search', 'orvanta', 'chatgpt'];

const SLOW_MS = 5000;

const AGENT_ID = 'orvanta.mcp_connection' satisfies KnownAgentId;
const AGENT_NAME = 'MCP Connection Agent';

export type Stage =
  | 'choose_connection'
  | 'collect_app'
  | 'searching_app'
  | 'choose_server'
  | 'collect_url'
  | 'discovering_website'
  | 'website_next_step'
  | 'connecting'
  | 'awaiting_login'
  | 'connected'
  | 'finished';

/**
 * How far the connection agent has come. It is saved with the task, so that it goes on from there when that is opened
 * again.
 */
export type AgentState = Partial<{
  readonly stage: Stage;
  readonly mode: 'search' | 'website' | 'direct';
  readonly selected: 'website' | 'custom';
  readonly servers: readonly FoundMcpServer[];
}> &
  Partial<
    Readonly<
      Record<'query' | 'message' | 'url' | 'origin' | 'serverId' | 'label' | 'endpoint' | 'transport', string>
    >
  >;

export interface AgentConversation {
  /** False once the task is closed or has moved on. Nothing is said, asked or saved from then on. */
  isAlive(): boolean;
  state(): AgentState;
  /** Members that are not named keep their values. */
  save(fields: AgentState): void;
  say(text: string, actions?: readonly MessageAction[]): void;
  hear(text: string): void;
  /** Null when it was dismissed. */
  ask(question: TaskInputOptions): Promise<TaskInputAnswer | null>;
  /** Answers the open question in the user's place. */
  choose(choice: string): void;
  /** Null when it failed, which the user is told. */
  request<Reply>(reply: Promise<Reply>): Promise<Reply | null>;
  openSignIn(page: AuthorizationPage): Promise<boolean>;
  /** Beside the conversation. False while the user is elsewhere. */
  openWebsite(url: string): Promise<boolean>;
  suggestWebsites(text: string): Promise<readonly WebsiteSuggestion[]>;
  openSetupPage(url: string, title: string): void;
  succeed(status: SiteMcpConnectionStatus, label: string): void;
}

/** Begins the agent's task, or takes up a saved one. Null when something else has taken its place. */
export async function startAgentTask(
  page: PageParts,
  options: ConnectionTaskOptions,
): Promise<string | null> {
  const { provider, taskId, isRestored } = options;
  if (isRestored) return taskId ?? null;
  const { agents } = membersOf(window.OrvanRenderer.surfaceState('agents').get('catalog'));
  const agent = options.agent ?? listOf(agents).find((known) => membersOf(known).id === AGENT_ID);
  const agentBrief = agent ? agentBriefForCatalogAgent(agent) : null;
  const first: TaskResult = {
    ok: false,
    mode: 'agent_turn',
    status: 'needs_input',
    assistantMessage: provider
      ? `Find an MCP connection for ${provider}.`
      : 'Choose how you want to connect it.',
    execution: {
      ok: false,
      action: 'mcp_connection_input',
      agentId: AGENT_ID,
      agentName: AGENT_NAME,
      ...(agentBrief && { agentBrief }),
      presentation: 'conversation',
      needsUserInput: true,
    },
  };
  const launch = { taskId, agentBrief, execute: () => first };
  if (!(await page.turns.startNewTask(`Connect ${provider || 'an app'}`, '', launch))) return null;
  const { currentTaskId, currentExecution } = page.stores.task.snapshot();
  return taskId ?? (currentExecution?.action === 'mcp_connection_input' ? currentTaskId : null);
}

export function createAgentConversation(
  page: PageParts,
  taskId: string,
  onConnected: (serverId: string) => void,
): AgentConversation {
  const output = page.outputs.capture(taskId);
  // Each question is asked for this owner. It outlives the agent's own questions, and no other of the task.
  const { owner } = output;
  const savedResult = (): TaskResult => page.stores.taskTabs.get(taskId)?.snapshot?.result ?? {};
  let state: AgentState = membersOf(savedResult().execution?.mcpConnectionState);
  let signInPageId: string | undefined;
  /** What the person had filled in when the page or the application ended. The agent begins with the same question. */
  let left = membersOf(membersOf(page.stores.taskTabs.get(taskId)?.snapshot?.pendingInteraction).options);

  function withWhatIsLeft(question: TaskInputOptions): TaskInputOptions {
    const { title, inputValue } = left;
    left = {};
    return title === question.title && inputValue
      ? { ...question, inputValue: textOf(inputValue) }
      : question;
  }

  function save(fields: AgentState): void {
    state = { ...state, ...fields };
    const ok = isOneOf(state.stage, ['connected', 'finished']);
    const before = savedResult();
    const { agentBrief } = before.execution ?? {};
    const execution = {
      ...before.execution,
      ok,
      needsUserInput: !ok,
      mcpConnectionState: state,
      ...(ok && agentBrief && { agentBrief: { ...agentBrief, status: '' } }),
    };
    const status = ok ? ('completed' as const) : ('needs_input' as const);
    const result = { ...before, ok, status, execution };
    output.store((snapshot) => ({ ...snapshot, result, updatedAt: new Date().toISOString() }));
    // The page saves the task on screen from this.
    output.commitVisible(() => page.stores.task.patch({ currentExecution: execution }));
    if (!ok) return;
    output.commitVisible(showEnd);
    // What was typed meanwhile.
    page.followUps.drain(taskId);
  }

  function showEnd(): void {
    page.taskView.setTaskPresentation({ agentInputPending: false });
    page.taskView.setTaskState('', 'is-complete');
    // What is typed from now on is a request, and no longer an answer to this agent.
    window.OrvanRenderer.surfaceState('taskComposer').patch('command', {
      placeholder: 'Ask a follow-up…',
    });
    feature('agentPreferences').setStatus('');
  }

  const say: AgentConversation['say'] = (text, actions) =>
    void output.append('assistant', text, actions, {
      execution: savedResult().execution,
      suppressCopy: true,
    });

  function showWorking(isWorking: boolean): void {
    output.commitVisible(() => {
      page.taskView.setTaskState(isWorking ? 'Working' : '', isWorking ? 'is-working' : '');
      if (isWorking) page.conversation.appendRespondingMessage(AGENT_NAME);
      else page.conversation.removeTransientWorkingMessage();
    });
  }

  /**
   * Tells the user when a sign-in was refused. The runtime goes on waiting then, so the question stays open.
   */
  function tellWhenRefused(signInPage: string, label: string): void {
    const stop = page.browserEvents.on('authorizationEnded', ({ callback, pageId }) => {
      if (pageId !== signInPage) return;
      stop();
      if (callback?.ok === false)
        say(
          `${label} was not connected: its authorization was refused or did not finish. Use “Open authorization again” to retry.`,
        );
    });
  }

  return {
    isAlive: output.isAlive,
    state: () => state,
    save,
    say,
    hear: (text) => void output.append('user', text),
    async ask(question) {
      // What was typed meanwhile stands there.
      const hideComposer = page.followUps.waiting(taskId).length === 0;
      const answer = await page.taskQuestions.open(
        { syncPrompt: false, hideComposer, ...withWhatIsLeft(question) },
        owner,
      );
      return answer.confirmed && output.isAlive() ? answer : null;
    },
    choose: (choice) =>
      void feature('taskInput').submitResult({ confirmed: true, choices: [choice] }, taskId),
    async request(reply) {
      showWorking(true);
      const slow = setTimeout(() => {
        showWorking(false);
        say('This takes longer than usual. I’m still waiting for an answer.');
        showWorking(true);
      }, SLOW_MS);
      const result = await reply.catch(errorMessage);
      clearTimeout(slow);
      showWorking(false);
      if (typeof result !== 'string') return result;
      say(result || 'Could not connect to the MCP server. Try again.');
      return null;
    },
    async openSignIn(signIn) {
      if (!output.isAlive()) return false;
      const inSameTab = { ...signIn, pageId: signInPageId, isStale: true };
      const opened = await openSignIn(page, inSameTab, { originatingTaskId: taskId }).catch(() => null);
      signInPageId = opened?.pageId;
      if (signInPageId) tellWhenRefused(signInPageId, signIn.label);
      return opened !== null;
    },
    openWebsite: async (url) =>
      output.isVisible() &&
      page.browser.openShortcutUrl(url, { taskContext: true, forceTaskChatOpen: true, taskOwnerId: taskId }),
    suggestWebsites: async (text) =>
      (await page.addressBox.getAddressSuggestions(text)).filter(
        ({ source }) => !isOneOf(source, NO_WEBSITES),
      ),
    openSetupPage(url, title) {
      const tab = {
        url,
        title,
        preserveRequestedTabTitle: true,
        taskContext: false,
        replaceTaskPresentation: true,
      };
      if (output.isVisible()) void page.browser.openNewBrowserTab({ ...tab, originatingTaskId: taskId });
    },
    succeed({ toolCount, serverId }, label) {
      if (!output.isAlive()) return;
      const tools = toolCount > 0 ? ` with ${toolCount} ${toolCount === 1 ? 'tool' : 'tools'} available` : '';
      const another: MessageAction = { label: 'Connect another app', action: 'connect_mcp' };
      say(`${label} is connected${tools}. You can now use it in Ask.`, [another]);
      save({ stage: 'connected', label, serverId });
      onConnected(serverId);
    },
  };
}
