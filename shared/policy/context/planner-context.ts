import { isOneOf, isRecord, type JsonRecord, listOf, membersOf, pick, textOf } from '../../checks.ts';
import { isProviderConnected, providerConnectionState } from '../../providers/connection.ts';
import { toolsForRequest } from '../../providers/tools-for-request.ts';
import { latestMessages } from '../../turns/latest-messages.ts';
import type { PlannerContextBudget } from './ai-context-policy.ts';

const AWAITS_SIGN_IN = ['authorizing', 'expired'] as const;
const PLAYER_SERVICES = ['youtube_music', 'spotify'] as const;
const PLAYBACK_STATES = ['playing', 'paused'] as const;

/** Which service plays and whether it does. What is playing stays with the user. */
export interface CurrentPlayerFact {
  service: (typeof PLAYER_SERVICES)[number];
  playback: (typeof PLAYBACK_STATES)[number];
}

interface PlannerCandidates {
  readonly message?: unknown;
  readonly openTabs?: unknown;
  readonly savedApps?: unknown;
  readonly savedWorkflows?: unknown;
  readonly apiConnections?: unknown;
  readonly mcpConnections?: unknown;
  readonly conversationMessages?: unknown;
  readonly currentPlayer?: unknown;
}

/** What the planner is told of the user's tabs, apps, workflows and connections. */
export function plannerContextFacts(facts: PlannerCandidates, limits: PlannerContextBudget) {
  const currentPlayer = currentPlayerFact(facts.currentPlayer);
  return {
    openTabs: activeFirst(listOf(facts.openTabs)).slice(0, limits.openTabs),
    savedApps: briefly(facts.savedApps, limits.savedApps, ['id', 'title', 'domain', 'url', 'source']),
    savedWorkflows: runnableWorkflows(facts.savedWorkflows, limits),
    apiConnections: briefly(facts.apiConnections, limits.apiConnections, [
      'id',
      'label',
      'aliases',
      'baseUrl',
      'pathPrefixes',
    ]),
    mcpConnections: connectedApps(facts, limits),
    conversationMessages: latestMessages(listOf(facts.conversationMessages), limits.conversationMessages),
    ...(currentPlayer && { currentPlayer }),
  };
}

/**
 * The connected apps as the planner is told of them: every one by its names, or a request for it would go to
 * its website. Only so many come with their tools: first those that the message names, then those that can be
 * used at once.
 */
function connectedApps({ message, mcpConnections }: PlannerCandidates, limits: PlannerContextBudget) {
  const request = textOf(message);
  const said = request.toLowerCase();
  const isNamed = ({ label, domain, aliases }: JsonRecord) =>
    [label, domain, ...listOf(aliases)].some((name) => name && said.includes(textOf(name).toLowerCase()));
  const rank = (app: JsonRecord) => (isNamed(app) ? 2 : 0) + (isProviderConnected(app) ? 1 : 0);
  return listOf(mcpConnections)
    .map(membersOf)
    .sort((a, b) => rank(b) - rank(a))
    .map((app, index) => {
      const tools = listOf(app.tools).map(membersOf);
      const most = limits.toolsPerConnection;
      return {
        ...pick(app, ['id', 'label', 'aliases', 'domain']),
        ...(isOneOf(providerConnectionState(app), AWAITS_SIGN_IN) && { signedIn: false }),
        ...(index < limits.mcpConnections && {
          tools: briefly(toolsForRequest(tools, request, most), most, ['name', 'title', 'description']),
        }),
      };
    });
}

export function currentPlayerFact(value: unknown): CurrentPlayerFact | null {
  if (!isRecord(value)) return null;
  const { service, playback } = value;
  if (!isOneOf(service, PLAYER_SERVICES) || !isOneOf(playback, PLAYBACK_STATES)) return null;
  return { service, playback };
}

function activeFirst(tabs: readonly unknown[]): readonly unknown[] {
  const active = tabs.findIndex((tab) => membersOf(tab).active === true);
  return active < 0 ? tabs : [tabs[active], ...tabs.toSpliced(active, 1)];
}

function briefly<Field extends string>(value: unknown, most: number, fields: readonly Field[]) {
  return listOf(value)
    .slice(0, most)
    .map((entry) => pick(membersOf(entry), fields));
}

function runnableWorkflows(value: unknown, limits: PlannerContextBudget) {
  return listOf(value)
    .map(membersOf)
    .filter((workflow) => workflow.id && (workflow.originalQuery || workflow.command))
    .slice(0, limits.savedWorkflows)
    .map((workflow) => ({
      id: workflow.id,
      command: textOf(workflow.originalQuery || workflow.command).slice(0, limits.workflowCommandChars),
      action: workflow.action || null,
      domain: workflow.domain || null,
    }));
}
