/*
 * Runs one skill for a workflow step and shapes the outcome into a result. The release policy is
 * checked first, then the user's approval, and only after both is an executor chosen. Social
 * repurposing, the backend AI skills and the self-routing actions are settled before any route is
 * resolved; the rest go where the resolved route sends them: a direct API, the connected app's MCP
 * tools or the local browser. Pages, locks and approvals arrive with the call, so nothing is
 * remembered here between calls.
 */
import { isOneOf, listOf, membersOf, textOf } from '#shared/checks.ts';
import { requiresApproval } from '#shared/risk-levels.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { OutputOf, SkillInputs } from '#shared/skills/skill-values.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { releaseDisabledResult } from '../../hosted/policy/release-policy.ts';
import { knownActionId } from '../../planner/action-catalog.ts';
import {
  PUBLISHING_ACTIONS,
  type ResolveSkillRoute,
  type SkillRouteResolution,
} from '../../planner/skills/skill-route.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { SkillCall, SkillExecutionResult } from '../skills-for-workflows.ts';
import { type AISkillTools, backendAISkill, executeBackendSkill, SOCIAL_CONTENT } from './ai-skills.ts';

export interface SkillExecutorTools
  extends AISkillTools,
    Pick<RuntimeServices, 'releasePolicy' | 'browserAutomation' | 'browserWork'> {
  readonly agentTurnCore: Pick<RuntimeServices['agentTurnCore'], 'runKnownAction'>;
  readonly connectedProviders: Pick<RuntimeServices['connectedProviders'], 'resolveConnectedProviderTurn'>;
  readonly resolveSkillRoute: ResolveSkillRoute;
  /** Where a provider sends the user back to after a sign-in. */
  readonly redirectUrl: string;
}

/** Actions whose executors find their own way, whichever routes the skill names. */
const SELF_ROUTING_ACTIONS = [
  'connected_app_read',
  'get_meeting_conversation_context',
  'job_search',
  ...PUBLISHING_ACTIONS,
] as const satisfies readonly ActionId[];

/** The only actions for which a skill may have a stored secret used. */
const REVIEWED_API_ACTIONS = [
  'get_calendar_meetings',
  'get_external_calendar_meeting',
  'send_calendar_invite',
  'send_email',
  'send_email_batch',
  'jira_user_invite',
  'create_jira_issue',
  'get_jira_sprint_progress',
  'get_jira_engineering_performance_report',
  'jira_issue_lookup',
  'list_jira_projects',
] as const satisfies readonly ActionId[];

/** Runs one skill for one step of a workflow. A refusal is a result; only what nobody expects is thrown. */
export async function executeRegisteredSkill(
  tools: SkillExecutorTools,
  call: SkillCall,
): Promise<SkillExecutionResult> {
  const { skill, inputs, browserRuntime } = call;
  const { action, name } = skill;
  // The release policy comes before approval, so nobody is asked to approve a skill that this
  // release would then turn down.
  if (!tools.releasePolicy.isSkillEnabledForRelease(skill)) return releaseDisabledResult(action);
  // Approval belongs to the step, not to the skill: the step's id has to be among the run's
  // approved ones. Nothing has been executed at this point, so a refused call leaves nothing half
  // done.
  if (requiresApproval(skill.risk) && !isApproved(call)) {
    return waiting('approval_required', `${name} requires approval before it can continue.`);
  }
  // This action needs a page captured before the backend is asked, so it is settled ahead of the
  // plain AI skills, which get the inputs as they are.
  if (action === 'repurpose_social_content') return repurposeSocialContent(tools, call);
  const question = backendAISkill(action);
  if (question) return executeBackendSkill(question, inputs, tools);
  if (isOneOf(action, SELF_ROUTING_ACTIONS)) return runAction(tools, call);

  const route = await tools.resolveSkillRoute(skill);
  switch (route.route) {
    case 'api': {
      // An API route alone is not enough; the action must be on the reviewed list too. Passing the
      // route on as 'unsupported' yields the reason 'unsupported_route' with needsUserInput false,
      // and the result is then labelled 'api' to show which route was tried.
      if (!isOneOf(action, REVIEWED_API_ACTIONS)) {
        const message = `${name} does not have a reviewed API executor.`;
        return { ...unavailableRoute(skill, { ...route, route: 'unsupported', message }), route: 'api' };
      }
      const done = await runAction(tools, call, route);
      // The executor may have answered from the calendar's MCP source although the route said API.
      // The result names the way that was really used.
      return { ...done, route: done.source === 'google_calendar_mcp' ? 'mcp' : 'api' };
    }
    case 'mcp': {
      const done = await executeMcpSkill(tools, skill, inputs);
      runtimeLog.info('skill-executor:mcp', { action, ok: done.ok, reason: done.reason });
      // Written after the spread, so that the skill's action and 'mcp' replace whatever the
      // provider's turn reported under those names.
      return { ...done, action, route: 'mcp' };
    }
    case 'browser':
      return browserRuntime
        ? { ...(await runAction(tools, call, route)), route: 'browser' }
        : withoutBrowser(skill);
    // Takes every other route, including 'setup_required', which is the one that asks the user to
    // act.
    default:
      return unavailableRoute(skill, route);
  }
}

const isApproved = ({ run, step }: SkillCall) => run.approvedStepIds.includes(step.id);

/** Runs the action of a skill. Its executor chooses its page, and takes the locks that it is handed. */
async function runAction(
  { agentTurnCore }: SkillExecutorTools,
  call: SkillCall,
  route?: SkillRouteResolution,
) {
  const { skill, inputs, run, browserRuntime, browser } = call;
  // An action that the catalog doesn't know runs as 'unsupported', while the parameters below
  // still carry the skill's own action name.
  const action = knownActionId(skill.action) ?? 'unsupported';
  const { preferredBrowserPage: page, ...locks } = browser;
  // The order of members decides who wins. An input named url_or_query replaces the address worked
  // out here, but action, approvedStateChange, route and definitionHash come after the inputs and
  // replace theirs. Even an undefined route displaces an input of that name.
  const parameters = {
    url_or_query: inputs.url || inputs.sourceUrl || membersOf(skill.browserWorkflow).url,
    ...inputs,
    action: skill.action,
    // Whatever the inputs say: only the user can approve.
    approvedStateChange: isApproved(call),
    ...(skill.risk === 'read_only' && { enforcedRisk: 'read_only' }),
    route,
    definitionHash: run.definitionHash,
  };
  // The preferred page is handed over under another name, and what else the call's browser member
  // holds goes along unchanged. Without a page the active URL is null.
  const turn = { ...locks, activeBrowserPage: page, activeBrowserUrl: page?.url() ?? null };
  const done = await agentTurnCore.runKnownAction(browserRuntime, action, parameters, turn);
  const { output, result, meetings } = done;
  // A day of the calendar is told as text, too. The skill promises its meetings.
  const day: OutputOf<'get_calendar_meetings'> | undefined = meetings && { meetings };
  // Meetings win over output, and output over result. An empty list of meetings still counts: it
  // gives { meetings: [] }, not the text.
  return { ...done, output: day ?? output ?? result };
}

/**
 * Captures the blog post in the browser, then has the backend write from it. A capture that fails
 * is returned as it is, so the backend is never asked about a page that could not be read.
 */
async function repurposeSocialContent(
  tools: SkillExecutorTools,
  call: SkillCall,
): Promise<SkillExecutionResult> {
  const { browserWork, browserAutomation } = tools;
  const { skill, inputs, browserRuntime, browser } = call;
  if (!browserRuntime || !browserWork) return withoutBrowser(skill);
  const url = textOf(inputs.blogPost).trim();
  // A preferred page must pass requireBrowserTarget; otherwise one is looked for among the open
  // pages by the post's address, and there may be none.
  const browserPage = browser.preferredBrowserPage
    ? browserAutomation.requireBrowserTarget(browser.preferredBrowserPage)
    : browserAutomation.selectActiveRuntimePage(browserRuntime.context.pages(), url);
  // Kept as a function so that the capture starts only once a lock is held.
  const capture = () => browserWork.capturePageContentAtUrl(browserRuntime, { url, browserPage });
  // With a known page only that page is locked. With none there is nothing narrower to lock than
  // the profile.
  const sourcePage = await (browserPage
    ? browser.withBrowserPageLock(browserPage, capture)
    : browser.withBrowserProfileLock(capture));
  // The captured page is added last and so replaces an input called sourcePage.
  return sourcePage.ok ? executeBackendSkill(SOCIAL_CONTENT, { ...inputs, sourcePage }, tools) : sourcePage;
}

/** Has the connected app's own tools do what the skill does. */
async function executeMcpSkill(
  { connectedProviders, redirectUrl }: SkillExecutorTools,
  { name, action, provider, risk }: SkillManifest,
  inputs: SkillInputs,
): Promise<SkillExecutionResult> {
  const service = provider === 'jira' ? 'Jira' : provider || name;
  // An empty query falls through to the description, and then to the command.
  const query = textOf(inputs.query || inputs.description || inputs.command).trim();
  // Two actions have a fixed wording; the others send the skill's name. A lookup with the query
  // "ABC-1" asks "Find Jira issue assignee for ABC-1".
  const commands = new Map<ActionName, string>([
    ['list_jira_projects', 'List Jira projects'],
    ['jira_issue_lookup', `Find Jira issue assignee for ${query}`],
  ]);
  const message = commands.get(action) ?? name;
  // Whatever is not 'read_only' counts as a state change, so a new risk level falls on the
  // stricter side.
  const effect = risk === 'read_only' ? 'read' : 'state_change';
  const goal = {
    service,
    effect,
    outcome: name,
    success_criteria: name,
    operation: action,
    object: provider || action,
  };
  const task = { ...inputs, action, service, description: name, originalCommand: message };
  const turn = await connectedProviders.resolveConnectedProviderTurn({
    planned: { status: 'ready', goal, task: task as PlannedTask },
    message,
    userRequest: message,
    redirectUrl,
    activeUrl: null,
    allowUnavailableFallback: true,
  });
  const execution = turn?.execution;
  if (!execution)
    return waiting('mcp_route_unavailable', `${name} could not use the MCP route on this device.`);
  if (action === 'list_jira_projects') return withProjects(execution);
  // Some messages say only which agent was used, such as "Using the connected Jira MCP agent." The
  // tool's text then takes their place, if there is any.
  const onlyTellsRoute = /Using the connected .+ MCP agent\./i.test(execution.message ?? '');
  return onlyTellsRoute && execution.outputText ? { ...execution, message: execution.outputText } : execution;
}

/**
 * Adds the projects as data and makes sure that there is a message to show. A projects list at the
 * top of the output is taken even when empty; the deeper search runs only if there is no such
 * list.
 */
function withProjects(execution: TaskExecution) {
  const own = membersOf(execution.output).projects;
  const projects = Array.isArray(own) ? own : projectsWithin(execution.output);
  const lines = projects.map((project) => {
    const { name, key, id } = membersOf(project);
    // { name: 'Web', key: 'WEB' } becomes "- Web (WEB)", and { key: 'WEB' } alone becomes "- WEB".
    const label = typeof project === 'string' ? project : name || key || id || 'Unnamed project';
    return `- ${label}${name && key ? ` (${key})` : ''}`;
  });
  const { ok, action, reason, outputText, message } = execution;
  runtimeLog.info('skill-executor:turn', { action, ok, reason, projects: projects.length });
  return {
    ...execution,
    ...(projects.length > 0 && { projects }),
    message: outputText || message?.trim() || lines.join('\n') || 'No Jira projects were returned.',
  };
}

/** The first list of projects that is not empty, however deep the tool has put it. */
function projectsWithin(value: unknown): unknown[] {
  // typeof null is 'object' as well, and Object.values would throw on it.
  if (typeof value !== 'object' || value === null) return [];
  const own = listOf(membersOf(value).projects);
  // A list at this level wins over deeper ones. Arrays are searched like objects: { data: [{
  // projects: ['A'] }] } gives ['A'].
  return own.length > 0
    ? own
    : (Object.values(value)
        .map(projectsWithin)
        .find(({ length }) => length > 0) ?? []);
}

function waiting(reason: Reason, message: string): SkillExecutionResult {
  return { ok: false, needsUserInput: true, reason, message };
}

function withoutBrowser({ name }: SkillManifest): SkillExecutionResult {
  return waiting(
    'browser_runtime_unavailable',
    `${name} needs the local browser runtime before it can continue.`,
  );
}

/**
 * Only a missing setup asks for the user's input; other routes end as unsupported. The route's own
 * message is preferred to the general one.
 */
function unavailableRoute({ name, action, provider }: SkillManifest, route: SkillRouteResolution) {
  const needsSetup = route.route === 'setup_required';
  const reason: Reason = needsSetup ? 'integration_setup_required' : 'unsupported_route';
  return {
    ok: false,
    action,
    route,
    needsUserInput: needsSetup,
    reason,
    integration: route.credentialService || provider || null,
    message: route.message || `${name} does not have an executable route.`,
  };
}
