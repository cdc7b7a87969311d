/*
 * Sends one turn of a task to the runtime and resolves with the result. The page is checked first:
 * `currentPage` may refresh it, leave it out or refuse the turn, and only then does `requestBody`
 * join turn, page and preferences into what is posted. Progress flows to the streaming service
 * while the request is open. If the runtime is lost, `lostTurnResult` supplies the outcome instead
 * of the response body.
 */
import { isRecord } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import { type AgentTurnRequest, type EntrySurface, MUSIC_SERVICES } from '#shared/turns/request.ts';
import { namesAgent, type TurnAgent } from '#shared/turns/turn-agent.ts';
import { pageContextUrl } from '#shared/web/page-context-url.ts';
import type { HeldTask } from '../../../contracts/globals/task-tabs.ts';
import type { TaskExecutionCollaborators } from '../../../contracts/tasks/task-execution-collaborators.ts';
import type { ExecutionScopeEntry } from '../../../contracts/tasks/task-session.ts';
import type { TaskResult, TaskTurnOptions } from '../../../contracts/tasks/task-turn.ts';
import { lostTurnResult } from '../../../page/turns/interrupted-result.ts';
import { isRuntimeLost } from '../../../page/utilities/runtime-lost.ts';
import { userMessageIdHeader } from '../../core/user-message-id.ts';

/** What the runtime is told of a turn. */
export interface RequestedTurn {
  readonly entry: HeldTask;
  readonly turnId: string;
  readonly message: string;
  readonly displayText: string;
  /**
   * Handed to `lostTurnResult` when the runtime is lost during the turn.
   */
  readonly working: TaskResult;
  readonly options: TaskTurnOptions;
  /** What is known of the task so far. */
  readonly execution?: Partial<TaskExecution> | null;
  readonly privateSession: boolean;
  readonly isFollowUp: boolean;
  /**
   * Its controller's signal goes along with the request and is checked again after the waits.
   */
  readonly scope: ExecutionScopeEntry;
}

/** The page that the turn works on, if it does on one. */
export interface RequestedPage {
  readonly activePageContext: boolean;
  /**
   * Without an id the page is not compared with the open ones and is sent as given.
   */
  readonly activeBrowserPageId: string | null;
  readonly activeBrowserUrl: string | null;
  readonly sourceWebsiteUrl: string | null;
}

/**
 * Names just the collaborators that are used here, so a caller need not supply the rest.
 */
type Services = Pick<
  TaskExecutionCollaborators,
  'apiRequest' | 'history' | 'preferences' | 'streaming' | 'bridge' | 'taskTabs'
>;

const NO_PAGE: RequestedPage = {
  activePageContext: false,
  activeBrowserPageId: null,
  activeBrowserUrl: null,
  sourceWebsiteUrl: null,
};

/**
 * The code on the error that `currentPage` throws, by which it can be told from other failures.
 */
export const PAGE_CHANGED = 'TASK_PAGE_CHANGED';
const PAGE_CHANGED_MESSAGE =
  'This task’s webpage is unavailable or has changed. Reopen the task’s page and retry your request.';

/** Asks the runtime to run the turn, and waits for how it ended. Nothing is sent about a page that was left. */
export async function sendAgentTurnRequest(
  services: Services,
  turn: RequestedTurn,
  page: RequestedPage,
): Promise<TaskResult> {
  const { signal } = turn.scope.controller;
  // Has to come before the request: if the page has changed this throws, and nothing has been
  // posted yet.
  const current = await currentPage(services, turn, page);
  const response = await services.apiRequest('/api/agent-turn', {
    method: 'POST',
    signal,
    headers: { 'content-type': 'application/json', ...userMessageIdHeader(turn.options.userMessageId) },
    // Thread and turn ids go with every report, so that progress is tied to the turn that asked
    // for it.
    onProgress: (progress) =>
      services.streaming.applyAgentResponseProgress(progress, {
        threadId: turn.entry.id,
        streamTurnId: turn.turnId,
        workspace: true,
      }),
    body: jsonText(requestBody(services, { ...turn, ...current })),
  });
  if (isRuntimeLost(response)) {
    // An aborted turn ends with its abort error here and is not followed up as a lost one.
    signal.throwIfAborted();
    return lostTurnResult(services.apiRequest, turn.working, turn.entry);
  }
  // A body that is not JSON or not a record becomes an empty object, so the caller gets an object
  // either way.
  const body: unknown = await response.json().catch(() => null);
  return isRecord(body) ? body : {};
}

/** The page of the turn as it is now. It may have moved on since the turn began, or belong to somebody else. */
async function currentPage(
  { bridge, taskTabs }: Services,
  { entry, scope }: RequestedTurn,
  page: RequestedPage,
): Promise<RequestedPage & { readonly entry: HeldTask }> {
  const { activeBrowserPageId: pageId } = page;
  // Without page context, a page id or a bridge that can list pages there is nothing to compare,
  // and the page passes through unchanged.
  if (!page.activePageContext || !pageId || !bridge?.listPages) return { ...page, entry };
  // A failed listing is treated like one in which the page was not found.
  const listed = await bridge.listPages().catch(() => null);
  // The turn may have been aborted during the listing; stopping here keeps it from binding a
  // browser context further down.
  scope.controller.signal.throwIfAborted();

  const found = listed?.pages?.find(({ id }) => id === pageId);
  // It answered a form, and only the person may load it without that. Until then the talk goes on without a page.
  if (found?.loadState?.phase === 'form-answer') return { ...NO_PAGE, entry };
  const url = pageContextUrl(found?.url);
  // A page without an owner may be used; one that belongs to another task may not.
  const isOwn = !found?.taskOwnerId || found.taskOwnerId === entry.id;
  // All three must hold: a usable address, no foreign owner, and a tab record that still ties this
  // task to the page. If the task has since been given another page, the last test fails even
  // though the old page is open.
  if (!url || !isOwn || taskTabs.nativeIdFor(entry.id) !== pageId) {
    throw codedError(PAGE_CHANGED, PAGE_CHANGED_MESSAGE);
  }
  // The fresh context goes into a copy of the entry, not into the held task. The caller spreads
  // this answer over the turn, so the body is built with the new entry and address.
  const browserContext = taskTabs.bindBrowserContext(entry.id, pageId, url)?.browserContext;
  return { ...page, activeBrowserUrl: url, entry: browserContext ? { ...entry, browserContext } : entry };
}

function requestBody(
  { history, preferences }: Services,
  turn: RequestedTurn & RequestedPage,
): AgentTurnRequest {
  const { entry, options, activePageContext } = turn;
  const { continuation = null } = options;
  // Members behind a condition are left out entirely when it fails, whereas others are sent as
  // null. In `taskHistory` the spread of the entry must come first, so that the history-safe
  // result replaces the entry's own.
  return {
    threadId: entry.id,
    streamTurnId: turn.turnId,
    message: turn.message,
    attachments: [...(options.attachments ?? [])],
    displayMessage: turn.displayText,
    ...(options.suppressInitialUserMessage && { withoutQuestion: true }),
    continuation,
    activeBrowserUrl: turn.activeBrowserUrl,
    activeBrowserPageId: turn.activeBrowserPageId,
    activePageContext,
    ...(continuation === 'native_setup_complete' && { nativeWorkspace: options.nativeWorkspace }),
    ...(continuation === 'connection_setup_complete' && { connectionSelection: options.connectionSelection }),
    ...(options.providerRouteChoice === 'browser' && { providerRouteChoice: 'browser' }),
    sourceWebsiteUrl: turn.sourceWebsiteUrl,
    goalEffect: options.goalEffect === 'read' ? 'read' : null,
    privateSession: turn.privateSession,
    launchContext: options.launchContext ?? null,
    ...agentOfTurn(turn),
    preferredMusicService:
      MUSIC_SERVICES.find((service) => service === preferences.getUiPreference('musicProvider')) ?? null,
    todoId: options.todoId,
    messages: entry.messages,
    taskHistory: {
      ...entry,
      result: history.historySafeResult(entry.result) as TaskHistoryEntry['result'],
    },
    entrySurface: entrySurface(options, turn.isFollowUp, activePageContext),
  };
}

/**
 * The agent that a turn is for. Whoever answered before goes on answering; an automation that is launched in between
 * sends no personal agent away.
 */
export function agentOfTurn({ options, execution }: Pick<RequestedTurn, 'options' | 'execution'>) {
  // `launchedId` is set aside before asking whether the options name an agent. So with agent "a"
  // in the execution and only a launch "b" in the options, the turn keeps "a" and sends "b" as
  // `launchedId`.
  const { launchedId, ...own } = options;
  const agent: TurnAgent = namesAgent(own) ? own : (execution ?? {});
  const { personalAgentId = null, personalAgentRevision = null, personalAgentDraftId = null } = agent;
  // A revision is sent only together with its agent id; without the id it becomes null.
  return {
    personalAgentId,
    personalAgentRevision: personalAgentId ? personalAgentRevision : null,
    personalAgentDraftId,
    launchedId: launchedId ?? agent.launchedId ?? null,
  };
}

function entrySurface(
  { entrySurface, fromHome }: TaskTurnOptions,
  isFollowUp: boolean,
  isOnPage: boolean,
): EntrySurface {
  // The first match wins, so a follow-up typed at home counts as "task_follow_up". The page
  // matters only when none of the earlier cases applies.
  if (entrySurface) return entrySurface;
  if (isFollowUp) return 'task_follow_up';
  if (fromHome) return 'home';
  return isOnPage ? 'browser_context' : 'task_workspace';
}
