// The two questions that Jira can be asked in three ways: through a connected server, its API, or its pages.
import type { Page } from 'playwright-core';

import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Runtime } from '../../area.ts';
import { browserPreparationProgress, sendBrowserExecution, whileRendering } from '../../browser/contract.ts';
import type { SkillRouteResolution } from '../../planner/skills/skill-route.ts';
import type { ActionRequest } from '../../turns/executors/action-executor.ts';
import { jiraSiteOrigin } from '../jira-sites.ts';
import { pageWork } from '../page-work.ts';
import { issueToFind, listJiraProjectsWithApi, searchJiraIssueAssigneeWithApi } from './api-operations.ts';
import {
  createJiraApiTokenInBrowser,
  isAtlassianPage,
  jiraSiteOfPages,
  listJiraProjectsOnPage,
  searchJiraIssueOnPage,
} from './pages.ts';
import { listJiraProjectsViaMcp } from './project-lists.ts';
import type { JiraApiSession } from './rest-client.ts';

/** Who asks, and with what access to the API. */
export interface Asking extends Pick<ActionRequest, 'browserRuntime' | 'turn'> {
  /** The Jira site that is asked about. Null when none is named or open. */
  readonly site: string | null;
  /** Null without a token of that site. */
  readonly session: JiraApiSession | null;
  /** Where the caller has chosen already. */
  readonly route?: Pick<SkillRouteResolution, 'route'> & { readonly message?: string };
}

/**
 * Binds the questions to one runtime. Routing and tab handling are shared: routeOf picks the way
 * to ask, onPage runs whatever needs a browser tab. No answer is kept between calls, and
 * services() is called anew whenever a route is resolved.
 */
export function createJiraQuestions(ground: Runtime) {
  const { ai, areas, browser, services, siteAddresses } = ground;

  // Picks the way for one question. The skill's own order of preference goes to the resolver;
  // `without` leaves the connected server out when a caller has just tried it in vain.
  async function routeOf(question: 'lookup' | 'projects', { session, turn }: Asking, without?: 'mcp') {
    // A credential that came with the turn, and gave a session, settles the matter before the
    // provider format is even loaded.
    if (session && turn.inlineJiraCredential) return { route: 'api' } as NonNullable<Asking['route']>;
    const skill = (await areas.providers.formats.ensureProviderFormat('jira')).skills[question];
    // Filters into a new array, so the order held by the provider format stays whole for the next
    // question.
    const executionPreference = skill.executionPreference.filter((route) => route !== without);
    return services().agentsAndSkills.resolveSkillRoute({ ...skill, executionPreference } as SkillManifest);
  }

  /**
   * Does something on a page of Jira: in a new tab, unless the open one is only to be read. Of several that are open
   * the one that the person looks at counts, and none of another site than that asked about.
   */
  async function onPage<Result extends object>(
    asking: Asking,
    work: (page: Page, open?: Page) => Promise<Result>,
    mayReadOpen = false,
  ) {
    const { browserRuntime, withBrowserPageLock } = await pageWork(ground, asking);
    // With a site given, the origin must match exactly; without one, a page counts as soon as it
    // is recognised as Atlassian's.
    const isMeant = (url: string) =>
      asking.site ? jiraSiteOrigin(url) === asking.site : isAtlassianPage(url);
    const pages = browserRuntime.context.pages().filter((page) => isMeant(page.url()));
    // When the active tab is not among the matches, the first match stands in. With no match
    // `open` is undefined, and a new tab is created below.
    const open = pages.find((page) => page.url() === asking.turn.activeBrowserUrl) ?? pages[0];
    const page = (mayReadOpen && open) || (await browser.createPage(browserRuntime, { owner: 'task' }));
    // Progress is not waited for, and its failure is swallowed: a lost notice must neither delay
    // the work nor become an unhandled rejection.
    sendBrowserExecution(browserRuntime, page, 'Jira', browserPreparationProgress('navigate')).catch(
      () => {},
    );
    // The work gets `open` as well as its own page, so that it can learn something from the
    // person's tab, such as the site, while it acts in another.
    const done = await withBrowserPageLock(page, () => whileRendering(page, () => work(page, open)));
    // The person may have to sign in there, or to copy a token.
    const isForThem = 'needsLogin' in done || 'tokenLabel' in done;
    // Only a tab created here is closed, never the one that was found open. The check above asks
    // whether the key is present, not what it holds, so a result that carries `needsLogin: false`
    // would also keep its tab.
    if (page !== open && !isForThem) await page.close().catch(() => {});
    return done;
  }

  // Finds the site from the tabs that are open already; no tab is created for it here.
  async function openJiraSite(
    request: Pick<ActionRequest, 'browserRuntime' | 'turn'>,
  ): Promise<string | null> {
    const { browserRuntime } = await pageWork(ground, request);
    return jiraSiteOfPages(browserRuntime.context.pages(), siteAddresses.siteUrl('atlassianHome'));
  }

  // Tries the connected server, then the API, then the pages, as far as the route allows. A route
  // that leads nowhere still gives an execution, with an empty list and a message.
  async function listJiraProjects(asking: Asking): Promise<TaskExecution> {
    let route = asking.route ?? (await routeOf('projects', asking));
    if (route.route === 'mcp') {
      const listed = await listJiraProjectsViaMcp(areas.providers);
      // The route is put in last, so it replaces one that the listing may carry.
      if (listed) return { ...listed, route };
      // The server gave no list, so the route is resolved once more without it. This also replaces
      // a route that the caller had chosen.
      route = await routeOf('projects', asking, 'mcp');
    }
    if (route.route === 'api' && asking.session)
      return { ...(await listJiraProjectsWithApi(asking.session)), route };
    // The saved token may be of another site than this one.
    if (route.route === 'browser' || (route.route === 'api' && asking.site)) {
      const atlassianHome = siteAddresses.siteUrl('atlassianHome');
      // This is the one question that may use the open tab itself, hence the `true`.
      return onPage(asking, (page) => listJiraProjectsOnPage(page, atlassianHome, asking.site), true);
    }
    // What arrives here has neither pages to go to nor an API to call: for instance the API route
    // with no session and no site.
    const message =
      route.route === 'api'
        ? 'Connect the Jira MCP agent in Apps and grant permission before running this skill.'
        : route.message;
    const why = route.route === 'unsupported' ? ({ reason: 'unsupported_route' } as const) : SETUP_REQUIRED;
    return { ok: false, ...why, route, projects: [], message };
  }

  // Follows the same order as the listing but ends differently: a missing setup starts the
  // creation of a token, and whatever is left over, an unsupported route included, is looked up on
  // the pages.
  async function searchJiraIssueAssignee(asking: Asking, words: string): Promise<TaskExecution> {
    const query = issueToFind(words);
    let route = asking.route ?? (await routeOf('lookup', asking));
    if (route.route === 'mcp') {
      const found = await askConnectedServer(query);
      // An execution that reports failure is returned too. Only the lack of any execution moves on
      // to the next route.
      if (found) return found;
      route = await routeOf('lookup', asking, 'mcp');
    }
    if (route.route === 'setup_required') return { ...(await setUpToken(asking)), query, route };
    if (route.route === 'api' && asking.session)
      return { ...(await searchJiraIssueAssigneeWithApi(asking.session, query)), route };
    // Runs in a new tab, since reading the open one is not allowed here. The open tab only
    // supplies the site when none was given.
    return onPage(asking, (page, open) =>
      searchJiraIssueOnPage(page, query, {
        site: asking.site ?? jiraSiteOrigin(open?.url()),
        atlassianHome: siteAddresses.siteUrl('atlassianHome'),
        extract: ai.extractJiraIssueLookupWithAI,
      }),
    );
  }

  // Hands the connected provider a finished plan with a fixed, reading goal, so only the query
  // varies. For "ABC-12" the message is "Find Jira issue assignee for ABC-12".
  async function askConnectedServer(query: string): Promise<TaskExecution | undefined> {
    const [service, action, message] = [
      'Jira',
      'jira_issue_lookup',
      `Find Jira issue assignee for ${query}`,
    ] as const;
    const goal = {
      service,
      effect: 'read',
      outcome: 'Find Jira issue assignee',
      operation: action,
      object: 'jira issue',
      success_criteria: 'Return the assignee for the matching Jira issue',
    };
    const turn = await areas.providers.resolveConnectedProviderTurn({
      planned: {
        status: 'ready',
        goal,
        task: { action, service, description: message, originalCommand: query },
      },
      message,
      userRequest: message,
      activeUrl: null,
    });
    return turn?.execution ?? undefined;
  }

  // Gives `ok: false` even when a token was created, because the lookup itself has not been
  // answered and the person must still copy the token.
  async function setUpToken(asking: Asking): Promise<TaskExecution> {
    const setup = await onPage(asking, (page) =>
      createJiraApiTokenInBrowser(page, siteAddresses.siteUrl('atlassianApiTokens')),
    );
    const message = setup.created
      ? 'I created an Atlassian API token in the browser. Copy the visible token into Connections once, then I can use Jira API for future lookups.'
      : `I opened Atlassian API tokens and tried to start token creation. ${setup.message}`;
    return { ok: false, reason: 'jira_api_required', url: setup.url, title: setup.title, message };
  }

  return Object.freeze({ openJiraSite, listJiraProjects, searchJiraIssueAssignee });
}

/**
 * Spread into failed executions. It stands below its use, which works because it is only read when
 * a question is asked, after the module has been evaluated.
 */
export const SETUP_REQUIRED = {
  needsUserInput: true,
  reason: 'integration_setup_required',
  integration: 'jira',
} as const;
