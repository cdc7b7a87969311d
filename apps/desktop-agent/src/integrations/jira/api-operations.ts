// What is done in Jira through its REST API. A refusal of Jira's is a result, never an error.
import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { UnreadReply } from '#shared/ai/replies/replies.ts';
import { isOneOf, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { localDateKey } from '#shared/integrations/calendar.ts';
import type { OutputOf } from '#shared/skills/skill-values.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { jiraSiteOrigin } from '../jira-sites.ts';
import { type JiraProject, projectsSentence } from './project-lists.ts';
import { type JiraApiResponse, type JiraApiSession, requestJiraApi } from './rest-client.ts';

/**
 * The project has to be Jira's own key, such as WEB, because it is sent as `key`; a name goes
 * through `jiraProjectKey` first. An empty description is allowed and is then not sent at all.
 */
export interface NewIssue {
  readonly project: string;
  readonly summary: string;
  readonly description: string;
  readonly issueType: string;
}

/**
 * The reply comes back unread, so the sprint report takes nothing from it until its `ok` is
 * exactly true.
 */
export type SummarizeSprint = (
  facts: AIOperationFacts<'summarizeJiraSprint'>,
) => Promise<UnreadReply<'summarizeJiraSprint'>>;

const source = 'jira_api';
const USER = '/rest/api/3/user';

/**
 * The address is sent as given, so the caller has to trim it. A 401 or 403 is told as missing
 * administrator access, not as the plain missing access that the other calls report.
 */
export async function inviteJiraUser(
  session: JiraApiSession,
  email: string,
  products: readonly string[],
): Promise<TaskExecution> {
  // An empty list falls back to Jira Software, so an invitation without products still names one.
  const body = { emailAddress: email, products: products.length > 0 ? products : ['jira-software'] };
  const reply = await requestJiraApi(session, { method: 'POST', path: USER, body });
  if (!reply.ok) return { ...refused(reply, `invite ${email}`, 'administrator_access_required'), email };
  // An invitation counts as sent even when the reply names no account; `accountId` is then null.
  const output = { accountId: membersOf(reply.data).accountId ?? null, email, status: 'invited' };
  return { ok: true, source, output, message: `Invited ${email} to Jira.` };
}

/**
 * Removes somebody from Jira. Its search also finds similar names and addresses, so only an account that shows this
 * very address is removed.
 */
export async function removeJiraUser(session: JiraApiSession, email: string): Promise<TaskExecution> {
  // The search and the deletion fail in the same words, since for the user both are one attempt to
  // remove somebody.
  const failure = (reply: JiraApiResponse) =>
    refused(reply, `remove ${email}`, 'administrator_access_required');
  const found = await requestJiraApi(session, { path: `${USER}/search`, query: { query: email } });
  if (!found.ok) return failure(found);
  const [user, another] = listOf(found.data)
    .map(membersOf)
    .filter(({ emailAddress }) => textOf(emailAddress).toLowerCase() === email);
  // No match and several matches end alike, before anything is deleted, because a removal must
  // never rest on a guess between accounts.
  if (!user || another) {
    const message = `Jira shows no single account with the address ${email}, so nobody was removed. If the address is hidden, remove the person in Atlassian Administration.`;
    return { ok: false, reason: 'jira_user_not_found', message };
  }
  const accountId = textOf(user.accountId);
  const reply = await requestJiraApi(session, { method: 'DELETE', path: USER, query: { accountId } });
  if (!reply.ok) return failure(reply);
  return {
    ok: true,
    source,
    output: { accountId, email, status: 'removed' },
    message: `Removed ${email} from Jira.`,
  };
}

export async function createJiraIssueWithApi(
  session: JiraApiSession,
  issue: NewIssue,
): Promise<TaskExecution> {
  const { project, summary, description, issueType } = issue;
  // Version 3 of the REST API takes a description as a document tree, not as a string. The whole
  // text becomes one text node, so Markdown in it is sent as plain characters.
  const paragraph = { type: 'paragraph', content: [{ type: 'text', text: description }] };
  // Spreading an empty string adds nothing, so without a description the field is missing rather
  // than an empty document.
  const fields = {
    project: { key: project },
    summary,
    issuetype: { name: issueType },
    ...(description && { description: { type: 'doc', version: 1, content: [paragraph] } }),
  };
  const reply = await requestJiraApi(session, {
    method: 'POST',
    path: '/rest/api/3/issue',
    body: { fields },
  });
  if (!reply.ok) return refused(reply, 'create the issue');
  // The issue exists once Jira has accepted it, even if the reply holds no key. Then `issueKey`
  // and `url` are null and the message speaks of "the Jira issue" without a link.
  const issueKey = textOf(membersOf(reply.data).key) || null;
  const url = issueUrl(session, issueKey);
  const message = `Created ${issueKey ? `[${issueKey}](${url})` : 'the Jira issue'}: ${summary}.`;
  return { ok: true, source, output: { issueKey, url, summary, status: 'created' }, url, message };
}

/**
 * Reads the activity from Jira, has `summarize` sort it into completed, in progress and blocked,
 * and returns that with the day it covers. `now` is a parameter so that a test can fix the day.
 */
export async function getYesterdaySprintProgressWithApi(
  session: JiraApiSession,
  summarize: SummarizeSprint,
  now = Date.now(),
): Promise<TaskExecution> {
  // Counted in calendar days, not by taking off 24 hours: half past midnight on 30 March gives 29
  // March, even where that day had only 23 hours.
  const date = localDateKey(now, -1);
  // The bounds run from midnight to midnight; the comparisons below include the first and exclude
  // the second, so an update at 00:00 today is left to today's report.
  const [from, to] = [`"${date} 00:00"`, `"${localDateKey(now, 0)} 00:00"`];
  // Jira knows only the last update: an issue that somebody touched again today would be missing.
  const jql = `((updated >= ${from} AND updated < ${to}) OR (created >= ${from} AND created < ${to}) OR status CHANGED DURING (${from}, ${to})) ORDER BY updated DESC`;
  // One page of at most 100 issues is read. With the newest update first, a busier day loses the
  // issues that were left alone longest.
  const reply = await search(session, jql, 100, ['summary', 'status', 'assignee', 'updated', 'priority']);
  if (!reply.ok) return refused(reply, "load yesterday's activity");
  // The summary gets words in place of null for a title or a status; the other fields stay null
  // when Jira leaves them out.
  const issues = issuesOf(session, reply).map((issue) => ({
    ...issue,
    summary: issue.summary ?? 'Untitled issue',
    status: issue.status ?? 'Unknown',
  }));
  // Also called for a day without issues, so the wording of an empty report comes from the summary
  // too.
  const { ok, completed, inProgress, blockers, message } = membersOf(await summarize({ date, issues }));
  // Jira has answered by now, so the failure blames the report and not the connection.
  if (ok !== true) {
    const unprepared = 'Jira activity was read, but its report could not be prepared. Try again.';
    return { ok: false, reason: 'jira_report_unavailable', message: unprepared };
  }
  const output: OutputOf<'get_jira_sprint_progress'> = {
    date,
    siteUrl: session.baseUrl,
    completed,
    inProgress,
    blockers,
  };
  return { ok: true, source, output, message: textOf(message) };
}

/** The key of the project that people call so, empty when Jira shows none, or why Jira does not tell. */
export async function jiraProjectKey(
  session: JiraApiSession,
  called: string,
): Promise<string | TaskExecution> {
  // What is already shaped like a key is taken without asking Jira: "WEB" passes, while "Web",
  // "website" and the single letter "W" are searched for. A key that does not exist therefore only
  // shows when Jira refuses the issue.
  if (/^[A-Z][A-Z\d_]+$/.test(called)) return called;
  const { reply, projects } = await searchProjects(session, { query: called });
  if (!reply.ok) return refused(reply, 'find the project');
  const isCalled = (name: string | null) => name?.toLowerCase() === called.toLowerCase();
  // Jira's search also returns near matches, so a whole key or name must be equal, whatever its
  // case. Keys go first: a project with the key "OPS" wins over another that is named "Ops".
  const project = projects.find(({ key }) => isCalled(key)) ?? projects.find(({ name }) => isCalled(name));
  return textOf(project?.key);
}

/**
 * Reads a single page of up to 50 projects, and `filter` may override its defaults. The reply is
 * returned beside the list, since an empty list alone does not tell a refusal from a Jira without
 * projects.
 */
async function searchProjects(session: JiraApiSession, filter: JsonRecord = {}) {
  const query = { maxResults: 50, orderBy: 'name', ...filter };
  const reply = await requestJiraApi(session, { path: '/rest/api/3/project/search', query });
  // A project without a name goes by its key, and one with neither is dropped, so each entry has a
  // name to show.
  const projects: JiraProject[] = listOf(membersOf(reply.data).values)
    .map(membersOf)
    .map(({ key, name, id }) => ({
      key: textOf(key) || null,
      name: textOf(name || key),
      id: textOf(id) || null,
    }))
    .filter(({ name }) => name);
  return { reply, projects };
}

export async function listJiraProjectsWithApi(session: JiraApiSession): Promise<TaskExecution> {
  const { reply, projects } = await searchProjects(session);
  // A successful reply without projects is still no success, because there is nothing to list. The
  // status is added to the message only if the request itself failed.
  const ok = reply.ok && projects.length > 0;
  const status = reply.ok ? '' : ` (${statusPhrase(reply)})`;
  const none = explained(reply, `Jira API did not return any accessible projects${status}.`);
  const providerStatus = reply.status;
  return { ok, source, projects, providerStatus, message: ok ? projectsSentence(projects) : none };
}

/**
 * Anchored at both ends, so "WEB-7" and "web-7" are keys but "WEB-7 fails" is text to search for.
 */
const ISSUE_KEY = /^[a-z][a-z\d_]+-\d+$/i;

/** What to search for: an issue's key, also where it was typed in small letters or as a link, else the words. */
export function issueToFind(asked: string): string {
  const words = asked.trim().replace(/^"|"$/g, '');
  // `URL.parse` gives null for what is no address instead of throwing, so ordinary words fall
  // through to the search for text.
  const url = URL.parse(/^https?:/i.test(words) ? words : `https://${words}`);
  // A board's link names the open issue in `selectedIssue`, which goes before the path. The path
  // is read from its end: "/browse/WEB-7" is tried as "WEB-7", then "browse". A link to any other
  // host is treated as words.
  const places = jiraSiteOrigin(url)
    ? [url?.searchParams.get('selectedIssue'), ...(url?.pathname.split('/').reverse() ?? [])]
    : [words];
  return places.find((place) => place && ISSUE_KEY.test(place))?.toUpperCase() ?? words;
}

export async function searchJiraIssueAssigneeWithApi(
  session: JiraApiSession,
  query: string,
): Promise<TaskExecution> {
  // Keeps each query beside its reply, so that the evidence names the search that was really used.
  const find = async (jql: string) => ({
    jql,
    reply: await search(session, jql, 5, ['summary', 'assignee', 'status', 'updated']),
  });
  // A search for text does not find an issue by its key, but finds others that mention it.
  const byKey = ISSUE_KEY.test(query) ? await find(`key = "${query}"`) : null;
  // Jira answers 400 for a key that no issue has. Any other failure says nothing of the issue.
  const isUnknown =
    byKey?.reply.status === 400 || (byKey?.reply.ok && issuesOf(session, byKey.reply).length === 0);
  // A quote or backslash in the text is escaped, so that it cannot end the JQL string early: `a"
  // OR b\` is sent as `a\" OR b\\`, and its OR stays a word to find.
  const { jql, reply } =
    byKey && !isUnknown
      ? byKey
      : await find(`text ~ "${query.replace(/[\\"]/g, '\\$&')}" ORDER BY updated DESC`);
  if (!reply.ok) {
    const failure = `Jira API lookup failed (${statusPhrase(reply)}). Check the saved Jira integration credentials.`;
    const message = explained(reply, failure);
    const api = { status: reply.status, statusText: reply.statusText };
    return { ok: false, source, query, message, api, providerStatus: reply.status };
  }
  // An issue whose whole title equals the query goes before the first result, which is merely the
  // one updated last.
  const issues = issuesOf(session, reply);
  // Others that mention the same words may have changed later.
  const issue = issues.find(({ summary }) => summary?.toLowerCase() === query.toLowerCase()) ?? issues[0];
  if (!issue) {
    const message = 'I searched Jira through the API but could not find a matching issue.';
    return { ok: false, source, query, message, api: { jql, resultCount: 0 } };
  }
  const { key, status } = issue;
  // An issue without a title is called by its key, and one without an assignee is told as
  // "Unassigned" rather than as a failure.
  const [url, summary, assignee] = [issue.url ?? '', issue.summary ?? key, issue.assignee ?? 'Unassigned'];
  const message = `${key} - ${summary} is assigned to ${assignee}${status ? ` and is ${status}` : ''}.`;
  const title = `${key} ${summary}`;
  const extractedData = { issue_key: key, issue_title: summary, assignee, status };
  const evidence = `Matched first Jira API search result for JQL: ${jql}`;
  const data = {
    found: true,
    ...extractedData,
    confidence: 1,
    answer: message,
    evidence,
    needs_login: false,
  };
  const evidenceCache: EvidenceCache = {
    action: 'jira_issue_lookup',
    url,
    title,
    summary: message,
    extractedData,
  };
  return {
    ok: true,
    source,
    query,
    url,
    title,
    extraction: { ok: true, source, data },
    evidenceCache,
    message,
  };
}

/** Searches for issues. That is posted, but changes nothing: one whose reply is lost may be made again. */
function search(session: JiraApiSession, jql: string, maxResults: number, fields: readonly string[]) {
  const request = { method: 'POST', path: '/rest/api/3/search/jql', body: { jql, maxResults, fields } };
  return requestJiraApi(session, request, { effect: 'read' });
}

function issuesOf(session: JiraApiSession, { data }: JiraApiResponse) {
  // Empty text becomes null, so that the `??` defaults of the callers take effect.
  const text = (value: unknown) => textOf(value) || null;
  return listOf(membersOf(data).issues).map((issue) => {
    const { key, fields } = membersOf(issue);
    const { summary, status, assignee, updated, priority } = membersOf(fields);
    return {
      key: text(key),
      url: issueUrl(session, text(key)),
      summary: text(summary),
      status: text(membersOf(status).name),
      statusCategory: text(membersOf(membersOf(status).statusCategory).key),
      assignee: text(membersOf(assignee).displayName),
      updated: text(updated),
      priority: text(membersOf(priority).name),
    };
  });
}

/**
 * The key is encoded because it comes from Jira's reply and becomes a part of the path.
 */
function issueUrl({ baseUrl }: JiraApiSession, key: string | null): string | null {
  return key && `${baseUrl}/browse/${encodeURIComponent(key)}`;
}

function refused(
  reply: JiraApiResponse,
  deed: string,
  withoutAccess: Reason = 'jira_access_required',
): TaskExecution {
  const { errorMessages, errors, message } = membersOf(reply.data);
  // Jira explains itself in different places: a list of general messages, a single message, or an
  // object with one text for each faulty field. The first that holds something is told.
  const told = textOf(listOf(errorMessages)[0] || message || Object.values(membersOf(errors))[0]);
  return {
    ok: false,
    reason: isOneOf(reply.status, [401, 403]) ? withoutAccess : 'provider_error',
    providerStatus: reply.status,
    message: told
      ? `Jira could not ${deed}: ${told}`
      : explained(reply, `Jira could not ${deed} (${statusPhrase(reply, 'error')}).`),
  };
}

/**
 * Gives "400 Bad Request", or "400 error" when the reply has no status text and the caller passes
 * "error" for it.
 */
function statusPhrase({ status, statusText }: JiraApiResponse, withoutReason = ''): string {
  return `${status} ${statusText || withoutReason}`.trim();
}

/** Says why something failed. Without any reply, neither the credentials nor a status say what to do. */
function explained({ status }: JiraApiResponse, failure: string): string {
  // Status 0 stands for a request that got no reply.
  return status === 0 ? 'Jira could not be reached. Check your connection, then try again.' : failure;
}
