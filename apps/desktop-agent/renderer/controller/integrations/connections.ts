// The ways to the Connections page and to the connection agent, and back to the request that needed them.

import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { TurnOwner } from '#shared/turns/execution.ts';
import { CONTINUE_AFTER_CONNECTING, type ConnectionSelection } from '#shared/turns/request.ts';
import type { SiteUrlKey } from '../../contracts/globals/utilities.ts';
import type {
  ConnectionOperations,
  ConnectionTaskOptions,
  InterruptedRequest,
  SignInTarget,
} from '../../contracts/integrations/connecting.ts';
import type { PendingIntegrationWorkflow } from '../../contracts/integrations/connection-workflow.ts';
import type { ActionButton } from '../../contracts/tasks/conversation/conversation.ts';
import { knownServer } from '../../page/utilities/known-server.ts';
import { sendPageEvent } from '../../page/utilities/page-events.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { leaveUsedButton } from '../tasks/contract.ts';
import {
  type AgentConversation,
  createAgentConversation,
  startAgentTask,
} from './agent/agent-conversation.ts';
import { runConnectionAgent } from './agent/connection-agent.ts';

/**
 * The surface on which a request counts as one of the page's ask session. Other values, and none,
 * mean the task on screen.
 */
const IN_ASK = 'browser_ask';
/** What the Connections page is to show when it opens. That is a document of its own, so it is told through the storage. */
const PENDING_KEY = 'orvan.pendingConnection';

const SERVICE_URLS: Readonly<Record<SignInTarget, SiteUrlKey>> = {
  jira: 'atlassianHome',
  atlassianAdmin: 'atlassianAdmin',
  stripe: 'stripeHome',
  youtubeMusic: 'youtubeMusicHome',
};

/**
 * The agents that are at work are kept here by task, so `isConnecting` can answer for a task that
 * `beginMcpConnectionTask` began earlier.
 */
export function createConnections(page: PageParts): ConnectionOperations {
  const agents = new Map<string, AgentConversation>();

  // Begins a task and holds the agent's talk in it. The promise settles only when that talk is
  // over, so a caller that needs to know when the task has begun passes `onBegun`.
  async function beginMcpConnectionTask(options: ConnectionTaskOptions = {}): Promise<void> {
    const { originalAsk, endpoint } = options;
    // An endpoint wins over a given name: its hostname becomes the provider. A malformed endpoint
    // throws here, before a task is begun. The name is trimmed first and then cut to 80
    // characters.
    const provider = (endpoint ? new URL(endpoint).hostname : options.provider)?.trim().slice(0, 80);
    const taskId = await startAgentTask(page, { ...options, provider });
    options.onBegun?.();
    // Its task may come back on screen while it waits for the runtime.
    if (!taskId || agents.get(taskId)?.isAlive()) return;
    // Without an original request the talk ends with the event alone. With one, the new connection
    // is put into its selection and the request is taken up again.
    const conversation = createAgentConversation(page, taskId, (connectionId) => {
      sendPageEvent('mcp-connected');
      if (!originalAsk) return;
      // The order of the spread matters: the nulls fill what the request left open, and the new id
      // comes last so that it replaces an older one. A selection of blog `a` as `draft` and a new
      // id `b` give `b`, `draft` and a null hosting.
      const selection = { hosting: null, status: null, ...originalAsk.selection, connectionId };
      resumeOriginalAsk(page, { ...originalAsk, selection }).catch(reportError);
    });
    agents.set(taskId, conversation);
    // Only a name needs looking up; an endpoint already says which server is meant.
    const known = provider && !endpoint ? await knownServer(provider) : null;
    await runConnectionAgent(conversation, provider, endpoint, known).catch(reportError);
    // A conversation that is no longer alive can be replaced under the same task while this one is
    // awaited. The comparison keeps the older run from removing its successor.
    if (agents.get(taskId) === conversation) agents.delete(taskId);
  }

  return Object.freeze({
    beginMcpConnectionTask,
    isConnecting(taskId) {
      const agent = agents.get(taskId);
      return agent?.isAlive() === true && agent.state().stage === 'connecting';
    },
    // What is pending must be stored before the page opens, because the page reads the storage
    // when its route is shown.
    openIntegrations(pending) {
      if (pending) localStorage.setItem(PENDING_KEY, JSON.stringify(pending));
      return page.documents.enterInternalPreferencesBrowser('connections');
    },
  } satisfies ConnectionOperations);
}

/** Says what the Connections page does beyond itself. */
export function wireConnectionsPage(page: PageParts): void {
  const panel = feature('connectionsPage');
  panel.configure({
    openService: (target) => openSiteUrl(page, SERVICE_URLS[target]),
    createJiraApiToken: () => openSiteUrl(page, 'atlassianApiTokens'),
    requestApp: () => page.settings.openHelpAndSupport({ type: 'feature' }),
    restoreAccountAccess: () => page.documents.enterInternalPreferencesBrowser('preferences', 'account'),
  });

  let isShown = false;
  // Takes an entry once: it is removed before it is drawn, so coming back to the page does not
  // show it again. While the page is not shown the entry stays stored for the next visit.
  function showPending(stored: string | null): void {
    if (!isShown || !stored) return;
    localStorage.removeItem(PENDING_KEY);
    const { integration, runId, workflowName } = membersOf(
      parseJson(stored) as Unread<PendingIntegrationWorkflow>,
    );
    const id = textOf(runId);
    feature('connectionWorkflow').renderPending(
      { integration: textOf(integration), runId: id, workflowName: textOf(workflowName) || 'Workflow' },
      () => {
        page.overlays.closeIntegrations();
        return page.workflows.viewWorkflowRun(id, { resume: true });
      },
    );
  }
  // `isShown` has to be set before `showPending` runs, which otherwise returns at once and leaves
  // the entry where it is.
  page.documents.onRoute(({ route }) => {
    isShown = route === 'connections';
    panel.setShown(isShown);
    if (isShown) showPending(localStorage.getItem(PENDING_KEY));
    else page.overlays.closeIntegrations();
  });
  // The page may be open already.
  page.lifetime.listen(window, 'storage', ({ key, newValue }) => {
    // The browser sends this event to the other documents of the origin, not to the one that
    // wrote. Removing the entry sends it too, with a null value that `showPending` passes over.
    if (key === PENDING_KEY) showPending(newValue);
  });
}

/**
 * Opens one of the configured addresses. A failed load falls back to an empty configuration, but
 * if the request before it fails, nothing is opened.
 */
async function openSiteUrl(page: PageParts, key: SiteUrlKey): Promise<unknown> {
  const { load, resolve } = window.OrvanSiteUrlConfig;
  // A new profile has no addresses yet.
  await window.OrvanApi.request('/api/config/request', { method: 'POST' });
  const url = resolve(await load({}).catch(() => ({})), key);
  // An internal document asks its window to open the address; a window's own page opens it itself.
  // Neither way ties the new page to a task.
  return page.document.isInternal
    ? window.orvanBrowser?.internalAction?.({ type: 'open-url', url })
    : page.browser.openShortcutUrl(url, { taskContext: false });
}

/** Says what the buttons and the card do under an answer that needs a connection. */
export function offerConnectionActions(page: PageParts): void {
  const viewOf = (surface?: string) => (surface === IN_ASK ? page.askSession.viewId() : undefined);
  const onScreen = (surface?: string) =>
    lastTurn(page, page.stores.task.snapshot().currentTaskId, viewOf(surface));

  // Gives the request that the answer on screen broke off for want of a connection. Otherwise it
  // gives undefined, and the agent then connects without leading back to anything. The owner is
  // taken from the last turn, so that later steps can tell whether the conversation has moved on.
  function interruptedRequest({ dataset }: ActionButton): InterruptedRequest | undefined {
    const { id: taskId, lastTurnId: turnId, command, result } = onScreen(dataset.surface) ?? {};
    if (
      membersOf(result?.execution).reason !== 'provider_connection_required' ||
      !taskId ||
      !turnId ||
      !command
    )
      return;
    const selection = membersOf(parseJson(dataset.connectionSelection ?? '')) as Partial<ConnectionSelection>;
    // What the button does not carry becomes null, so the selection has all three members.
    const { connectionId = null, hosting = null, status = null } = selection;
    return {
      owner: { taskId, turnId },
      command,
      viewId: viewOf(dataset.surface),
      selection: { connectionId, hosting, status },
    };
  }

  page.answerActions.offer<'connections'>({
    // The fields for Jira stand far down the page.
    open_integrations: ({ dataset }) =>
      page.connections.openIntegrations(
        /^jira$/i.test(dataset.provider ?? '') ? { integration: 'jira' } : undefined,
      ),
    // It is drawn as a card, whose own buttons act.
    connect_service: () => undefined,
    connect_mcp(button) {
      // The card must not stay busy for as long as the agent talks.
      void page.connections.beginMcpConnectionTask({
        provider: button.dataset.provider,
        originalAsk: interruptedRequest(button),
      });
    },
    // The token page is asked for only after the Connections page has been opened, and not at all
    // if that fails.
    async create_jira_token() {
      await page.connections.openIntegrations();
      await openSiteUrl(page, 'atlassianApiTokens');
    },
  });
  feature('connectionSetup').configure({
    // Compares the task but not the turn, and says no while that task is working. Without the
    // check for a task id, an owner without one would match a screen without a turn, as both ids
    // would be undefined.
    isCurrent(owner, surface) {
      const turn = onScreen(surface);
      return Boolean(owner.taskId) && turn?.id === owner.taskId && turn?.result?.status !== 'working';
    },
    // Unlike `resumeOriginalAsk`, this opens nothing and does not give up when the conversation
    // has gone on: `runAgain` then makes the request anew. The field is chosen by the same view as
    // the run, so the two belong to one conversation.
    resume(owner, command, surface, selection) {
      const viewId = viewOf(surface);
      leaveUsedButton(viewId ? page.askPanel.field : document.getElementById('command'));
      void runAgain(page, { owner, command, viewId, selection });
    },
  });
}

/**
 * A view id takes precedence over the task. A task without an open tab gives undefined.
 */
function lastTurn(page: PageParts, taskId: string | null, viewId?: string) {
  return viewId ? page.pageChat.askTask(viewId) : page.stores.taskTabs.get(taskId ?? '')?.snapshot;
}

/**
 * Both ids must be present, or a missing turn would equal an owner whose ids are missing too.
 */
function isOwner(turn: ReturnType<typeof lastTurn>, { taskId, turnId }: Partial<TurnOwner>): boolean {
  return Boolean(taskId && turnId) && turn?.id === taskId && turn?.lastTurnId === turnId;
}

/** Leads back to the request and runs it again, unless its conversation has gone on meanwhile. */
async function resumeOriginalAsk(page: PageParts, request: InterruptedRequest): Promise<void> {
  const { owner, viewId } = request;
  // Checked before anything is opened, so that a request that is out of date does not change what
  // is on screen.
  if (!isOwner(lastTurn(page, owner.taskId, viewId), owner)) return;
  await (viewId ? page.browser.openExistingBrowserPage(viewId) : page.browser.openTaskDocument(owner.taskId));
  // Opening takes time, in which another page or task may have been chosen. The request runs only
  // if its own conversation did come up.
  const isThere = viewId
    ? page.askSession.viewId() === viewId
    : page.stores.task.snapshot().currentTaskId === owner.taskId;
  if (isThere) await runAgain(page, request);
}

/** Adds the chosen blog to a request. Only its words can tell a new one which that was. */
async function withChosenBlog(
  command: string,
  { connectionId, status }: Partial<ConnectionSelection> = {},
): Promise<string> {
  // `Publish jam` with the blog `News` and the status `draft` becomes `Publish jam`, a blank line
  // and `(WordPress: News, draft)`. Without a status the brackets hold `WordPress: News`. If the
  // list cannot be fetched or lacks the id, the command stays as it was.
  if (!connectionId) return command;
  const known = await window.OrvanApi.json('/api/publishing/wordpress/connections').catch(() => null);
  const blog = known?.connections.find(({ id }) => id === connectionId);
  return blog ? `${command}\n\n(WordPress: ${[blog.label, status].filter(Boolean).join(', ')})` : command;
}

/**
 * Runs a request in the conversation it came from. While its turn is still the last, the words
 * stay the same and the selection goes along as data. After turn `second` has followed `first`,
 * the run has no continuation, and the choice is written into the words.
 */
async function runAgain(
  page: PageParts,
  { owner, command: asked, viewId, selection }: InterruptedRequest,
): Promise<unknown> {
  // After another question something else may be waiting, so the request is made anew.
  const isLast = isOwner(lastTurn(page, owner.taskId, viewId), owner);
  const command = isLast ? asked : await withChosenBlog(asked, selection);
  // Spreading `false` adds nothing, so the continuation and its selection are given together or
  // not at all.
  const options = {
    ...(isLast && {
      continuation: 'connection_setup_complete' as const,
      connectionSelection: selection,
    }),
    displayMessage: CONTINUE_AFTER_CONNECTING,
  };
  return viewId
    ? page.pageChat.runAssistantTask(command, { ...options, assistantPane: true, activePageContext: true })
    : page.turns.runAgentTurn(command, {
        ...options,
        continueTaskId: owner.taskId,
        preserveBrowser: true,
        activePageContext: true,
      });
}

/** Looks up a site's connections, only while there is a conversation beside it to show them in. */
export function followSiteOfConversation(page: PageParts): void {
  const panel = window.OrvanRenderer.surfaceState('browserAssistantPanel');
  let url = '';
  let wasFollowing = false;

  function follow(): void {
    const isInTask = page.browser.taskOwnsBrowserDocument();
    const isFollowing = url !== '' && (isInTask || page.askPanel.isShown());
    // Nothing is touched until there is a first site to follow. After that each call goes through,
    // so that an end of following reaches the feature as well.
    if (!isFollowing && !wasFollowing) return;
    // `wasFollowing` is never set back, so the disposal is registered once, and only if the
    // feature was used.
    if (!wasFollowing) page.lifetime.add(feature('domainMcp').dispose);
    wasFollowing = true;
    feature('domainMcp').project(isInTask);
    // An empty address tells the feature that there is no site to look up, as when the panel has
    // been closed.
    feature('domainMcp').update(isFollowing ? url : '');
  }

  page.browserEvents.on('pageShown', (shown) => {
    // Incognito pages and documents that are not websites count as no site, so their addresses are
    // not passed on.
    url = shown.websiteDocument && !shown.incognito ? shown.url : '';
    follow();
  });
  page.browserEvents.on('compactModeChanged', follow);
  page.lifetime.add(panel.subscribe('browser-assistant-panel', follow));
}
