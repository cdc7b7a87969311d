// Jira's actions of the catalog, and the route that saves its credential.
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Runtime } from '../../area.ts';
import { currentExecution } from '../../execution/scope.ts';
import { checkedJiraCredential } from '../../hosted/credentials/jira-credential.ts';
import { textForOthers } from '../../planner/text-for-others.ts';
import type { JiraProjects } from '../../providers/contract.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteHandler } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { sendJson } from '../../runtime/send-json.ts';
import type { ActionExecutors, ActionRequest, ExecuteAction } from '../../turns/executors/action-executor.ts';
import { withheldChange } from '../approval.ts';
import { jiraSiteOfAction, jiraSiteOrigin, requestedJiraSite } from '../jira-sites.ts';
import {
  createJiraIssueWithApi,
  getYesterdaySprintProgressWithApi,
  inviteJiraUser,
  jiraProjectKey,
  listJiraProjectsWithApi,
  removeJiraUser,
  type SummarizeSprint,
} from './api-operations.ts';
import { type Asking, createJiraQuestions, SETUP_REQUIRED } from './questions.ts';
import { createJiraApiSession, type JiraApiSession, requestJiraApi } from './rest-client.ts';

const TOKEN_EXPIRED =
  'Atlassian doesn’t accept the saved Jira token any more. Connect Jira with a new one to go on.';

/** Does one thing at the `site` that is meant, if the task names or shows one. */
type JiraAction = (
  request: ActionRequest,
  session: JiraApiSession | null,
  site: string | null,
) => Promise<TaskExecution>;

/**
 * Builds the executors for the catalog and the project list for other parts of the app. Each
 * executor works through the API when a session can be opened; filing an issue and the sprint
 * report otherwise hand over to `workInBrowser`, while inviting and removing people need the API.
 */
export function createJira(runtime: Runtime, workInBrowser: ExecuteAction) {
  const { ai, credentials, permissions } = runtime;
  const questions = createJiraQuestions(runtime);
  const summarize: SummarizeSprint = (facts) => ai.requestAIOperation('summarizeJiraSprint', facts);

  /**
   * Opens a session with the user's token. One that was typed into the message serves that one turn. A saved
   * one serves its own site alone: two sites may have a project and issues of the same names. One that cannot
   * be read is as good as none.
   */
  async function openSession(
    { inlineJiraCredential: typed }: ActionRequest['turn'],
    site: string | null,
  ): Promise<JiraApiSession | null> {
    // A typed token counts only together with its site and email; if either is missing, the saved
    // credential is tried.
    if (typed?.siteUrl && typed.email) return createJiraApiSession({ ...typed });
    const saved = await credentials.getCredential('jira').catch(() => null);
    // Without a site any saved credential will do. Otherwise the origins must be equal, so a token
    // for one site is never used to answer about another.
    const isMeant = !site || jiraSiteOrigin(saved?.siteUrl) === site;
    return saved && isMeant ? createJiraApiSession(saved) : null;
  }

  // Wraps an action with what they share: the refusal in private tasks, the choice of site and
  // session, and the handling of a token that has ended.
  const executor =
    (run: JiraAction): ExecuteAction =>
    async (request) => {
      const { action, parameters, turn } = request;
      // Comes before the session is opened, so a private task does not even read the saved
      // credential.
      if (currentExecution()?.privateSession) {
        const message = 'A private task does not use your Jira connection. Ask again in a regular task.';
        return { ok: false, action, reason: 'private_session_unavailable', message };
      }
      const site = jiraSiteOfAction(request);
      const told = await run(request, await openSession(turn, site), site);
      // Atlassian ends every token after some time.
      const isExpired = told.providerStatus === 401 && !turn.inlineJiraCredential;
      // Replaces the whole result, so nothing of the failed attempt, such as its status, is passed
      // on.
      const done = isExpired ? { ok: false, ...SETUP_REQUIRED, message: TOKEN_EXPIRED } : told;
      // An automation pauses for the connection, a conversation shows a button for it.
      const asksInChat = done.reason === SETUP_REQUIRED.reason && !parameters.route;
      // The reason is written last to win over the one in `done`. The action's name goes first, so
      // a result that names its own keeps it.
      return { action, ...done, ...(asksInChat && { reason: 'jira_credential_required' }) };
    };

  /** Does a task without the API: a Jira site that the user names or has open serves. */
  async function withoutApi(request: ActionRequest, task: JsonRecord, message: string) {
    const { parameters, turn } = request;
    // A site that the task names or the browser shows is preferred; only then is `openJiraSite`
    // asked, and its failure counts as no site.
    const site =
      requestedJiraSite({ task: parameters }, turn.activeBrowserUrl) ??
      (await questions.openJiraSite(request).catch(() => null));
    if (!site) return { ok: false, ...SETUP_REQUIRED, message };
    // The browser starts at the site found: `url_or_query` is set last and replaces what the task
    // held there. The fields of `task` likewise replace the user's own.
    return workInBrowser({ ...request, parameters: { ...parameters, ...task, url_or_query: site } });
  }

  // The order matters. Missing input is asked for before a connection, and the project is settled
  // before permission is asked, so that the card names the project the issue really goes to.
  const fileIssue: JiraAction = async (request, session) => {
    const input = (field: keyof ActionRequest['parameters']) => textOf(request.parameters[field]).trim();
    const [summary, description] = [input('summary'), textForOthers(request.parameters).trim()];
    const issue = {
      project: input('project'),
      summary,
      description,
      issueType: input('issueType') || 'Task',
    };
    // The inputs are trimmed, so a project or summary of blanks counts as missing too.
    const missing = (['project', 'summary'] as const).filter((field) => !input(field));
    if (missing.length > 0)
      return missingInput(missing, `Jira needs ${missing.join(' and ')} before it can file the issue.`);
    if (!session) {
      // The issue is passed as JSON, which keeps its exact wording apart from the instruction. The
      // project is still what the user called it, because without a session no key can be looked
      // up.
      const task = { description: `File exactly this Jira issue: ${JSON.stringify(issue)}`, sends: true };
      return withoutApi(
        request,
        task,
        'Connect Jira in Connections or open your Jira site in the browser before filing this issue.',
      );
    }
    // Three outcomes: a key, an empty string when no project is called so, or a finished failure.
    // The failure must be returned first, since as an object it would pass the check for
    // emptiness.
    const project = await jiraProjectKey(session, issue.project);
    if (typeof project !== 'string') return project;
    if (!project) {
      // Only the message is used. It names the projects that do exist, or says why they could not
      // be listed.
      const { message: known } = await listJiraProjectsWithApi(session);
      return missingInput(['project'], `Jira shows no project “${issue.project}”. ${known}`);
    }
    // Holds everything that will be sent, since the user approves what is shown here. The
    // description has a field of its own, so it appears unaltered.
    const change = {
      domain: session.domain,
      label: `File “${summary}” in ${project} as ${issue.issueType}`,
      fields: description ? [{ label: 'Description', value: description }] : [],
    };
    // A result means that the change has to wait or was denied, and it is returned as the answer.
    // Jira is written to only when there is none.
    const withheld = await withheldChange(permissions, request, change);
    // The key replaces the name that the user gave, so "website" is filed under WEB.
    return withheld ?? createJiraIssueWithApi(session, { ...issue, project });
  };

  const changeUser =
    (isInvitation: boolean): JiraAction =>
    async (request, session, site) => {
      // Blank entries are dropped. If none remain, the card shows no products and `inviteJiraUser`
      // chooses the default.
      const products = listOf(request.parameters.products)
        .map((product) => textOf(product).trim())
        .filter(Boolean);
      // `removeJiraUser` relies on the small letters: it compares this address with Jira's in
      // small letters, and a capital here would find nobody.
      const email = textOf(request.parameters.email).trim().toLowerCase();
      if (!email.includes('@')) {
        const deed = isInvitation ? 'send an invitation' : 'remove somebody';
        return missingInput(['email'], `A valid work email is required before Jira can ${deed}.`);
      }
      if (!session) {
        const place = site ? ` of ${new URL(site).host}` : '';
        const message = `Connect a Jira administrator account${place} in Connections before running this skill.`;
        return { ok: false, ...SETUP_REQUIRED, message };
      }
      const { domain } = session;
      const label = isInvitation ? `Invite ${email} to ${domain}` : `Remove ${email} from ${domain}`;
      const withheld = await withheldChange(permissions, request, {
        domain,
        label,
        fields:
          isInvitation && products.length > 0 ? [{ label: 'Products', value: products.join(', ') }] : [],
      });
      // The right side of `??` is evaluated only when nothing was withheld, so no request starts
      // before the permission.
      return (
        withheld ?? (isInvitation ? inviteJiraUser(session, email, products) : removeJiraUser(session, email))
      );
    };

  // With a session the report covers yesterday as the API tells it; without one the browser gets
  // the same task, marked as read-only.
  const reportSprint: JiraAction = async (request, session) => {
    if (session) return getYesterdaySprintProgressWithApi(session, summarize);
    const description = 'Tell which Jira issues were completed, in progress or blocked yesterday.';
    const message =
      'Connect Jira in Connections or open your Jira site in the browser to build the sprint report.';
    return withoutApi(request, { description, enforcedRisk: 'read_only' }, message);
  };

  const lookUp: JiraAction = (request, session, site) => {
    // The first of these that holds text is searched for, from the most specific to the whole
    // command.
    const { query, url_or_query, description, command } = request.parameters;
    return questions.searchJiraIssueAssignee(
      asking(request, session, site),
      textOf(query || url_or_query || description || command),
    );
  };

  return {
    service: {
      // There is no turn here, so no typed token and no browser: only the saved credential can
      // answer, whatever its site.
      listJiraProjects: async (route) =>
        questions.listJiraProjects({
          browserRuntime: null,
          turn: {},
          site: null,
          session: await openSession({}, null),
          route,
        }),
    } satisfies JiraProjects,
    executors: {
      create_jira_issue: executor(fileIssue),
      jira_user_invite: executor(changeUser(true)),
      jira_user_remove: executor(changeUser(false)),
      get_jira_sprint_progress: executor(reportSprint),
      jira_issue_lookup: executor(lookUp),
      list_jira_projects: executor((request, session, site) =>
        questions.listJiraProjects(asking(request, session, site)),
      ),
    } satisfies ActionExecutors,
  };
}

export function createJiraRoutes({ credentials }: Pick<Runtime, 'credentials'>): RouteHandler {
  return createRouteTable({
    async 'POST /api/integrations/jira'(request, reply) {
      const body = readJsonRequest(request);
      try {
        // The order keeps a bad credential from being stored: access to the storage, then the form
        // of the input, then Jira's word on the token, and saving last. A failure at any step is
        // answered with 400 and its message.
        await credentials.requestSecureStorageAccess();
        const credential = checkedJiraCredential(body);
        await refuseUnknownToken(createJiraApiSession(credential));
        sendJson(reply, 200, { ok: true, credential: await credentials.saveJiraCredential(credential) });
      } catch (error) {
        sendJson(reply, 400, { ok: false, error: errorMessage(error) });
      }
    },
  });
}

/**
 * Fails when Jira refuses the token. Only Atlassian's own refusal counts: without a network the token may
 * still be right.
 */
async function refuseUnknownToken(session: JiraApiSession): Promise<void> {
  // Waits at most eight seconds. Status 0, a 403 or a 503 all let the credential through, as they
  // do not say that the token is wrong.
  const { status } = await requestJiraApi(session, { path: '/rest/api/3/myself' }, { timeoutMs: 8000 });
  if (status === 401)
    throw new Error('Atlassian doesn’t accept this email and API token. Check both, or create a new token.');
}

/** How a request is to be done. A skill has chosen its route before it comes here. */
function asking(
  { browserRuntime, turn, parameters }: ActionRequest,
  session: JiraApiSession | null,
  site: string | null,
): Asking {
  // Any other value leaves `route` out altogether, so the questions see only the two routes they
  // are given here.
  const { route } = membersOf(parameters.route);
  return {
    browserRuntime,
    turn,
    session,
    site,
    ...((route === 'api' || route === 'browser') && { route: { route } }),
  };
}

/**
 * Names the missing fields beside the message, so that the question can be tied to them and not
 * only read.
 */
function missingInput(missingFields: string[], message: string): TaskExecution {
  return { ok: false, needsUserInput: true, reason: 'missing_input', missingFields, message };
}
