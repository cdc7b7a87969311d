import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import { listOf, pick, textOf } from '#shared/checks.ts';
import { latestMessages } from '#shared/turns/latest-messages.ts';
import { type PlannedTurn, parsePlannedTurn } from '#shared/turns/plan.ts';
import { sourceUrlMatchesDomain } from '#shared/web/source-url.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { BrowserAutomation } from '../../../browser/contract.ts';
import { executionProgress } from '../../../execution/scope.ts';
import { requireAIContextPolicy } from '../../../hosted/ai/context-budgets.ts';
import type { HostedAI } from '../../../hosted/ai/hosted-ai.ts';
import type { ConversationPlanFacts } from '../../../hosted/ai/operations/conversation-plan.ts';
import type { ProductPolicy } from '../../../hosted/policy/product-policy.ts';
import type { GoogleApps } from '../../../integrations/contract.ts';
import { readCurrentPlayer } from '../../../integrations/contract.ts';
import { isAppElsewhere, isPageOf } from '../../../planner/connections/app-elsewhere.ts';
import { freeToMove } from '../../../planner/connections/free-to-move.ts';
import { matchingConnectedMcp } from '../../../planner/connections/match-connection.ts';
import { preferConnectedMcpPlan } from '../../../planner/connections/prefer-connected-plan.ts';
import {
  LONGEST_PLANNING_MS,
  type PlannerFailure,
  type PlannerReply,
  planConversationTurn,
} from '../../../planner/conversation/plan-conversation-turn.ts';
import { capturePlannerPageSource } from '../../../planner/conversation/planner-page-source.ts';
import { applySavedAppDestination } from '../../../planner/destinations/saved-app-destination.ts';
import { plannedAction } from '../../../planner/planned-action.ts';
import type { PlannerRules } from '../../../planner/planner-rules.ts';
import { resumableTask } from '../../../planner/retained-task.ts';
import { withTextForOthers } from '../../../planner/text-for-others.ts';
import type { ConnectedProviders } from '../../../providers/contract.ts';
import type { BrowserRuntime } from '../../../runtime/browser-runtimes.ts';
import {
  mergePlannedPendingTask,
  normalizePendingTaskRelationship,
  normalizePlannedTurn,
} from '../../conversation/pending-task.ts';
import { attachmentsFor, namedTask } from '../../conversation/waiting-tasks.ts';
import type { AgentTurnOptions } from '../types.ts';
import { plannerFacts, readOpenTabs } from './planner-facts.ts';
import { continueWaitingStep, withFinishedTexts } from './waiting-step.ts';

export interface TurnPlan {
  readonly planned: PlannedTurn;
  /** The planner's reply as it came, and as much of the conversation as it was given. */
  readonly reply?: PlannerReply;
  readonly conversation?: AgentTurnOptions['conversationMessages'];
}

export interface PlanningTools extends PlannerRules {
  readonly productPolicy: ProductPolicy;
  readonly ai: Pick<HostedAI, 'planConversationTurn'>;
  readonly connectedProviders: Pick<
    ConnectedProviders,
    'listConnectedApps' | 'bundledProviderConnectionsForSearch'
  >;
  readonly googleApps: Pick<GoogleApps, 'prepareCalendarInviteSourcePlan'>;
  readonly browserAutomation: Pick<BrowserAutomation, 'readBrowserPageSource'>;
}

export type PlanTurn = (
  browserRuntime: BrowserRuntime | null,
  turn: AgentTurnOptions,
) => Promise<TurnPlan | PlannerFailure>;

const ONLY_WEBSITES =
  'Connected apps can’t be used in an incognito tab. Ask for that in an ordinary one, or tell me which website I should use.';

/** Asks the hosted planner, and holds what it proposes to what this device knows and allows. */
export function createTurnPlanning(tools: PlanningTools): PlanTurn {
  const { ai, actionPrompts, executionRouting, websiteRoute, browserAutomation } = tools;

  return async function planTurn(runtime, turn) {
    const limits = requireAIContextPolicy(tools.productPolicy).planner;
    const conversation = latestMessages(turn.conversationMessages, limits.conversationMessages);
    // A private session uses no connected app: one that the planner chose would be looked for on the open page.
    const apps = await tools.connectedProviders.listConnectedApps();
    const connections = turn.resumeConnectedProviderTurn ? apps : [];
    const [currentPlayer, openTabs] = await Promise.all([
      readCurrentPlayer(runtime),
      readOpenTabs(runtime, turn.activeBrowserUrl),
    ]);
    const facts = {
      ...plannerFacts(turn, connections, openTabs),
      conversationMessages: conversation,
      ...(currentPlayer && { currentPlayer }),
    };
    const { reply, planningSource } = await ask(facts, turn);
    if (isFailure(reply)) return reply;
    const written = parsePlannedTurn(reply.data);
    const meant = onMeantTask(turn, written);
    const proposed = await withFinishedTexts(written, meant.pendingTask);
    const { planned, error } = await tools.googleApps.prepareCalendarInviteSourcePlan(proposed, {
      ...meant,
      planningSource,
    });
    if (!error) {
      const isForApp = connections !== apps && isForOtherApp(planned, apps, turn);
      const here = isForApp ? { ...meant, activePageContext: false } : meant;
      const corrected = correct(withTextForOthers(planned), here, connections);
      const asksForSite =
        corrected.status === 'needs_input' && listOf(corrected.missing_fields).includes('url_or_query');
      // The person may mean an app, and would wonder why it isn't known here.
      const told = asksForSite && !turn.resumeConnectedProviderTurn && { assistant_message: ONLY_WEBSITES };
      // "In Tasks or in Notes?" is answered by the name of an app, and by no website.
      const isAboutApps =
        asksForSite &&
        proposed.status === 'needs_input' &&
        connections.some(({ label }) => textOf(proposed.assistant_message).includes(label));
      const guest =
        asksForGuest(proposed) && pick(proposed, ['status', 'missing_fields', 'assistant_message']);
      return {
        reply,
        conversation,
        planned: { ...corrected, ...(isAboutApps && { missing_fields: [] }), ...told, ...guest },
      };
    }
    const question = {
      assistant_message: error.message,
      missing_fields: [...(error.clarification?.fields ?? [])],
    };
    return { reply, conversation, planned: { ...planned, ...question, status: 'needs_input' } };
  };

  async function ask(facts: ConversationPlanFacts, turn: AgentTurnOptions) {
    const first = await plan(facts);
    if (isFailure(first)) return { reply: first };
    const planned = parsePlannedTurn(first.data);
    const readSource = browserAutomation.readBrowserPageSource;
    const activePageSource = await capturePlannerPageSource({ ...turn, planned, readSource });
    const reply = activePageSource ? await plan({ ...facts, activePageSource }) : first;
    return { reply, planningSource: activePageSource };
  }

  async function plan(facts: ConversationPlanFacts) {
    // The planner is given up on by itself, before anybody takes the whole turn for stuck.
    executionProgress({ stage: 'planning', timeoutMs: LONGEST_PLANNING_MS + 10_000 });
    const reply = await planConversationTurn(facts, { requestPlan: ai.planConversationTurn });
    executionProgress('planned');
    return reply;
  }

  function correct(proposed: PlannedTurn, turn: AgentTurnOptions, connections: readonly ConnectedApp[]) {
    const { message, pendingTask, savedApps, goalEffect } = turn;
    const goal = { ...proposed.goal, ...(goalEffect && { effect: goalEffect }) };
    const related = normalizePendingTaskRelationship({ ...proposed, goal }, pendingTask);
    const merged = mergePlannedPendingTask(pendingTask, related, message);
    const complete = merged
      ? { ...related, task: freeToMove(merged.task, pendingTask, connections) }
      : related;
    const addressed = applySavedAppDestination(complete, savedApps);
    const connected = preferConnectedMcpPlan(addressed, {
      connections,
      message,
      activeConnection: connectionOfSite(connections, turn),
      providerSelection: proposed.provider_selection,
    });
    // What an app of the user's still needs, the app says itself.
    const checked =
      connected === addressed
        ? normalizePlannedTurn(onOpenPage(addressed, turn, connections), actionPrompts)
        : connected;
    const chosen =
      websiteRoute.pendingWebsiteContinuationPlan(pendingTask, checked) ??
      continueWaitingStep(pendingTask, related, { message, actionPrompts, connections }) ??
      websiteRoute.browserPlanForChoice(checked, {
        ...turn,
        choice: turn.providerRouteChoice,
        activeUrl: turn.activeBrowserUrl,
      });
    return executionRouting.applyExecutionPolicy(chosen);
  }

  /**
   * The plan with the page that the user has open, where it is for work on a website and names no address. Another app has
   * a place of its own.
   */
  function onOpenPage(
    planned: PlannedTurn,
    { activePageContext, activeBrowserUrl }: AgentTurnOptions,
    connections: readonly ConnectedApp[],
  ): PlannedTurn {
    const isOpen = activePageContext && parseWebUrl(activeBrowserUrl) !== null;
    const isNamed = textOf(planned.task?.url_or_query).trim() !== '';
    if (!isOpen || isNamed || plannedAction(planned) !== 'sandboxed_browser_steps') return planned;
    const service = textOf(planned.goal?.service || planned.task?.service);
    const isElsewhere = isAppElsewhere(service, activeBrowserUrl, connections, tools.connectedProviders);
    return {
      ...planned,
      task: { ...planned.task, url_or_query: isElsewhere ? placeOf(service) : activeBrowserUrl },
    };
  }

  /** The website of an app that can't be connected. Of any other only the name, so that its sign-in comes first. */
  function placeOf(service: string): string {
    const [app] = tools.connectedProviders.bundledProviderConnectionsForSearch(service);
    return (app?.configurationError && app.websiteUrl) || service;
  }
}

/**
 * Whether to ask for a guest's address. An invitation to Bob alone can be sent, but "Joe comes, too" waits
 * for Joe's.
 */
function asksForGuest(planned: PlannedTurn): boolean {
  const isInvitation = plannedAction(planned) === 'send_calendar_invite';
  return (
    isInvitation && planned.status === 'needs_input' && listOf(planned.missing_fields).includes('recipient')
  );
}

export function isFailure(planned: PlannerReply | TurnPlan | PlannerFailure): planned is PlannerFailure {
  return 'ok' in planned && planned.ok !== true;
}

/** The turn, going on with the one of several waiting tasks that the planner names, and with that task's files. */
export function onMeantTask(turn: AgentTurnOptions, planned: PlannedTurn): AgentTurnOptions {
  const meant = namedTask(turn.waiting, planned);
  const conversationAttachments = attachmentsFor(turn, planned);
  return { ...turn, ...(meant && { pendingTask: resumableTask(meant) }), conversationAttachments };
}

/** Whether it is for a connected app that the user names, and not for the site that they have open. */
function isForOtherApp(
  { goal, task }: PlannedTurn,
  apps: readonly ConnectedApp[],
  { activeBrowserUrl }: AgentTurnOptions,
): boolean {
  const app = matchingConnectedMcp(apps, { service: textOf(goal?.service || task?.service) });
  return app !== null && !isPageOf(app, activeBrowserUrl);
}

function connectionOfSite(
  connections: readonly ConnectedApp[],
  { activePageContext, activeBrowserUrl }: AgentTurnOptions,
): ConnectedApp | null {
  if (!activePageContext) return null;
  return connections.find(({ domain }) => sourceUrlMatchesDomain(activeBrowserUrl, domain)) ?? null;
}
