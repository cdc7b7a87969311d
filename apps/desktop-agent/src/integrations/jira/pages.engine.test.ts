import type { Page } from 'playwright-core';
import { afterAll, expect, test, vi } from 'vitest';
import { parseReply } from '#shared/ai/replies/replies.ts';

import { whileRendering } from '../../browser/contract.ts';
import type { ExecuteAction } from '../../turns/executors/action-executor.ts';
import { openTestPages } from '../testing/open-test-pages.ts';
import { JIRA } from '../testing/test-jira.ts';
import { createJira } from './jira.ts';
import {
  createJiraApiTokenInBrowser,
  type ExtractIssue,
  listJiraProjectsOnPage,
  searchJiraIssueOnPage,
} from './pages.ts';

const HOME = 'https://home.atlassian.com/';
const TOKENS = 'https://id.atlassian.com/manage-profile/security/api-tokens';
const TEXT = `<p>${'Enough words for a page that has been drawn. '.repeat(4)}</p>`;
const web = await openTestPages();
const page = await web.browserRuntime.context.newPage();
afterAll(web.close);

test('projects are read from the links of a page, and an issue from the site’s search', async () => {
  const link = '<a href="/jira/software/projects/web/boards">Website <i>Space · Jira</i></a>';
  web.answer(
    HOME,
    `${TEXT}${link}${link}<a href="/browse/WEB-7">An issue</a><button>Shop Jira project</button>`,
  );
  expect((await listJiraProjectsOnPage(page, HOME)).message).toContain('you: Website (WEB), Shop. Reply');

  web.answer('https://acme.atlassian.net/jira/search?searchString=a%26b', `${TEXT}WEB-7 Bob`);
  const extract = vi.fn<ExtractIssue>(async () =>
    parseReply('extractJiraIssueLookupWithAI', {
      ok: true,
      data: { found: true, issue_key: 'WEB-7', assignee: 'Bob' },
    }),
  );
  const found = await searchJiraIssueOnPage(page, 'a&b', {
    site: 'https://acme.atlassian.net',
    atlassianHome: HOME,
    extract,
  });
  expect(found).toMatchObject({ ok: true, message: 'WEB-7 is assigned to Bob.' });
  expect(extract.mock.calls[0]?.[0].visibleText).toContain('WEB-7 Bob');
});

test('without a token an issue goes to the open site, or to that of the listed projects, never to one of several', async () => {
  const SHOP = 'https://shop.atlassian.net/';
  const OTHERS = ['https://community.atlassian.com/', 'https://acme.atlassian.net/browse/WEB-7'];
  const project = (site: string) =>
    `<a href="https://${site}.atlassian.net/jira/software/projects/WEB/boards">Website</a>`;
  web.answer(HOME, `${TEXT}${project('acme')}<a href="https://stranger.atlassian.net/">Try this</a>`);
  for (const address of [SHOP, ...OTHERS]) web.answer(address, TEXT + project('stranger'));
  const home = await web.visit(HOME);
  const others = await Promise.all(OTHERS.map(web.visit));
  const workInBrowser = vi.fn<ExecuteAction>(async () => ({ ok: true }));
  const tools = { credentials: { getCredential: async () => null }, siteAddresses: { siteUrl: () => HOME } };
  const { executors } = createJira(tools as never, workInBrowser);
  async function fileWith(pages: readonly Page[]) {
    workInBrowser.mockClear();
    const browserRuntime = { context: { pages: () => pages } } as never;
    const parameters = { project: 'WEB', summary: 'The login fails' };
    const turn = { activeBrowserUrl: home.url() };
    const told = await executors.create_jira_issue({
      action: 'create_jira_issue',
      parameters,
      browserRuntime,
      turn,
    });
    return workInBrowser.mock.calls[0]?.[0].parameters.url_or_query ?? told.message;
  }
  expect(await fileWith([home])).toBe('https://acme.atlassian.net');
  expect(await fileWith([home, ...others])).toBe('https://acme.atlassian.net');
  expect(await fileWith([home, await web.visit(SHOP)])).toContain('open your Jira site');
});

test('the saved token serves no other site than its own, which two sites with the same project would hide', async () => {
  const BETA = 'https://beta.atlassian.net';
  const project = (site: string) =>
    `<a href="https://${site}.atlassian.net/jira/software/projects/WEB/boards">${site}’s website</a>`;
  web.answer('https://acme.atlassian.net/', TEXT + project('acme'));
  web.answer(`${BETA}/`, TEXT + project('beta'));
  web.answer(`${BETA}/jira/search?searchString=WEB-7`, `${TEXT}WEB-7 Dana`);
  await web.visit('https://acme.atlassian.net/browse/WEB-7');
  const beta = await web.visit(`${BETA}/browse/WEB-7`);
  const extract = vi.fn<ExtractIssue>(async () =>
    parseReply('extractJiraIssueLookupWithAI', { ok: true, data: { found: true, answer: 'It is Dana’s.' } }),
  );
  const workInBrowser = vi.fn<ExecuteAction>(async () => ({ ok: true }));
  const tools = {
    credentials: { getCredential: async () => JIRA },
    siteAddresses: { siteUrl: () => HOME },
    browser: { createPage: () => web.browserRuntime.context.newPage() },
    ai: { extractJiraIssueLookupWithAI: extract },
    permissions: { hasPermissionGrant: async () => false },
  };
  const { executors } = createJira(tools as never, workInBrowser);
  const withBrowserPageLock = (_: unknown, work: () => unknown) => work();
  const run = (action: keyof typeof executors, parameters: object, activeBrowserUrl = beta.url()) => {
    const turn = { activeBrowserUrl, withBrowserPageLock } as never;
    return executors[action]({ action, parameters, browserRuntime: web.browserRuntime, turn });
  };
  const issue = { project: 'WEB', summary: 'The rack is missing' };
  await run('create_jira_issue', issue);
  await run(
    'create_jira_issue',
    { ...issue, url_or_query: 'beta.atlassian.net' },
    'https://acme.atlassian.net/',
  );
  expect(workInBrowser.mock.calls.map(([{ parameters }]) => parameters.url_or_query)).toEqual([BETA, BETA]);
  const atAcme = { reason: 'permission_required', permission: { domain: 'acme.atlassian.net' } };
  expect(await run('create_jira_issue', issue, 'https://shop.example/')).toMatchObject(atAcme);
  // An automation was made for the saved site.
  const route = { route: 'api' };
  expect(await run('create_jira_issue', { ...issue, route })).toMatchObject(atAcme);
  expect((await run('jira_user_invite', { email: 'eve@example.com' })).message).toContain(
    'beta.atlassian.net',
  );

  const asked = { url_or_query: `${BETA}/browse/WEB-7`, route };
  expect(await run('list_jira_projects', asked)).toMatchObject({ projects: [{ name: 'beta’s website' }] });
  expect(await run('jira_issue_lookup', asked)).toMatchObject({ message: 'It is Dana’s.' });
  expect(extract.mock.calls[0]?.[0]).toMatchObject({ query: 'WEB-7', url: expect.stringContaining(BETA) });
  // Nobody sees the page of a search, so it ends with that.
  expect(
    web.browserRuntime.context.pages().filter((page) => page.url().startsWith(`${BETA}/jira/search`)),
  ).toEqual([]);
});

test('the token dialog is gone through without taking the token, and a sign-in page is left alone', async () => {
  const done = `document.body.append('Copy your token for ' + label.value + ': SECRET')`;
  web.answer(
    TOKENS,
    `${TEXT}<button onclick="box.show()">Create API token</button><dialog id="box"><label>Label <input id="label"></label><button onclick="${done}">Create</button></dialog>`,
  );
  const walk = () => whileRendering(page, () => createJiraApiTokenInBrowser(page, TOKENS));
  const setup = await walk();
  expect(setup.created).toBe(true);
  expect(await page.innerText('body')).toContain(`${setup.tokenLabel}: SECRET`);
  expect(JSON.stringify(setup)).not.toContain('SECRET');

  web.answer(TOKENS, new URL('https://id.atlassian.com/login'));
  web.answer('https://id.atlassian.com/login', `${TEXT}<input><button>Create an account</button>`);
  expect(await walk()).toMatchObject({ startClicked: false, labelFilled: false });
  const signIn = { reason: 'jira_login_required', needsLogin: true, url: page.url() };
  expect(await listJiraProjectsOnPage(page, HOME)).toMatchObject(signIn);
  web.answer('https://acme.atlassian.net/', `<script>location = '${page.url()}'</script>`);
  const search = { site: 'https://acme.atlassian.net', atlassianHome: HOME, extract: vi.fn() };
  expect(await searchJiraIssueOnPage(page, 'a', search)).toMatchObject(signIn);
  expect(search.extract).not.toHaveBeenCalled();
  await page.goto('about:blank');
  const unreachable = { ...search, site: 'https://nowhere.atlassian.net' };
  expect(await searchJiraIssueOnPage(page, 'a', unreachable)).toMatchObject({
    message: expect.stringContaining('couldn’t open Jira'),
  });
});
