import { text } from 'node:stream/consumers';
import { expect, onTestFinished } from 'vitest';

import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { jiraSchemas } from '../../../../../tests/peers/jira-schemas.ts';
import { sendJsonReply, type TestInternet } from '../../providers/testing/test-internet.ts';

export const JIRA = {
  siteUrl: 'https://acme.atlassian.net',
  email: 'ada@example.com',
  apiToken: 'token-of-ada-for-jira',
};

const ISSUE = {
  id: '10007',
  key: 'WEB-7',
  fields: {
    summary: 'Login fails',
    status: { name: 'Done', statusCategory: { key: 'done' } },
    assignee: { displayName: 'Bob' },
  },
};
const USERS = [
  { accountId: 'near', emailAddress: 'bob@example.com.au' },
  { accountId: 'bob', emailAddress: 'Bob@example.com' },
];

/** Each call with the schema of its body, the schema of its answer, and that answer. */
const CALLS: Readonly<Record<string, readonly [string, string, (body: JsonRecord) => unknown]>> = {
  'POST search/jql': [
    'SearchAndReconcileRequest',
    'SearchAndReconcileResults',
    ({ jql }) => ({ issues: /updated >=|^key = "WEB-7"|login/.test(String(jql)) ? [ISSUE] : [] }),
  ],
  'POST issue': [
    'IssueUpdateDetails',
    'CreatedIssue',
    () => ({ id: '10008', key: 'WEB-8', self: `${JIRA.siteUrl}/rest/api/3/issue/10008` }),
  ],
  'POST user': ['NewUserDetails', 'DashboardUser', () => ({ accountId: 'new' })],
  'GET user/search': ['', '', () => USERS],
  'DELETE user': ['', '', () => ({})],
  'GET project/search': [
    '',
    'PageProject',
    () => ({
      values: [{ id: '1', key: 'WEB', name: 'Website' }],
      isLast: true,
      maxResults: 50,
      startAt: 0,
      total: 1,
    }),
  ],
};

/** A Jira Cloud site that knows one token, and holds what it hears and says to the published schemas. */
export function serveJira(internet: TestInternet) {
  const calls: { call: string; query: JsonRecord; body: JsonRecord }[] = [];
  const violations: unknown[] = [];
  let trouble: 'hang up' | readonly [status: number, body: unknown] | undefined;
  const check = (schema: string, value: unknown) =>
    violations.push(...((schema && jiraSchemas?.[`${schema}Schema`]?.safeParse(value).error?.issues) || []));
  onTestFinished(() => expect(violations).toEqual([]));

  internet.serve(new URL(JIRA.siteUrl).host, async (request, response) => {
    if (request.headers.authorization !== `Basic ${btoa(`${JIRA.email}:${JIRA.apiToken}`)}`) {
      return sendJsonReply(response, { errorMessages: ['You are not authenticated.'] }, 401);
    }
    const url = new URL(request.url ?? '', JIRA.siteUrl);
    const call = `${request.method} ${url.pathname.replace('/rest/api/3/', '')}`;
    const body = membersOf(JSON.parse((await text(request)) || '{}'));
    calls.push({ call, query: Object.fromEntries(url.searchParams), body });
    const [planned, known] = [trouble, CALLS[call]];
    trouble = undefined;
    if (planned === 'hang up') return void response.destroy();
    if (planned || !known) return sendJsonReply(response, planned?.[1] ?? {}, planned?.[0] ?? 404);
    const [asked, answered, answer] = known;
    check(asked, body);
    check(answered, answer(body));
    sendJsonReply(response, answer(body));
  });

  return {
    calls,
    /** For the next call. */
    interfere(next: typeof trouble) {
      trouble = next;
    },
  };
}
