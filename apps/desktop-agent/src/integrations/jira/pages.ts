// Jira without a connection: what is read from the pages where the user is signed in.
import type { Locator, Page } from 'playwright-core';
import type { AIReply } from '#shared/ai/replies/replies.ts';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { SITE_URL_HOSTS } from '#shared/policy/site-url-contract.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import { pauseUnlessCancelled } from '../../browser/contract.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import { jiraSiteOrigin } from '../jira-sites.ts';
import { type JiraProject, projectsSentence } from './project-lists.ts';

export type ExtractIssue = (facts: {
  query: string;
  url: string;
  title: string;
  visibleText: string;
}) => Promise<AIReply<'extractJiraIssueLookupWithAI'>>;

const OPENING = { waitUntil: 'domcontentloaded', timeout: 30_000 } as const;
const PROJECT_MARK = /\s*(Space\s*[·•-]\s*Jira|Jira project).*$/i;
const MOST_PROJECTS = 30;

/**
 * The answer that asks for a sign-in. The page stands beside the task, which goes on once it shows something
 * else.
 */
const SIGN_IN_REQUEST = {
  ok: false,
  reason: 'jira_login_required',
  needsLogin: true,
  needsUserInput: true,
  loginService: 'Jira',
  message: 'Sign in to Jira, and I’ll go on from there. You can also connect Jira in Connections.',
} as const;

const NOT_OPENED = {
  ok: false,
  reason: 'browser_navigation_failed',
  retryable: true,
  message: 'I couldn’t open Jira’s page. Check your connection, then try again.',
} as const;

const ignore = () => {};
const pause = (ms: number) => pauseUnlessCancelled(ms, getRequestCancellationSignal());
const placeOf = async (page: Page) => ({ url: page.url(), title: await page.title().catch(() => '') });
const isSignInAddress = (url: URL | null) => url?.hostname === SITE_URL_HOSTS.atlassianApiTokens;
const isSignIn = (page: Page) => isSignInAddress(URL.parse(page.url()));

export function isAtlassianPage(url: string): boolean {
  return /\.atlassian\.net$|(^|\.)atlassian\.com$/.test(URL.parse(url)?.hostname ?? '');
}

/** Lists the projects that a page of Atlassian's shows: those of the `site` that is asked about, if any. */
export async function listJiraProjectsOnPage(
  page: Page,
  atlassianHome: string,
  site: string | null = null,
): Promise<TaskExecution> {
  const address = site ? `${site}/jira/projects` : atlassianHome;
  if (!isAtlassianPage(page.url())) await page.goto(address, OPENING).catch(ignore);
  if (!isAtlassianPage(page.url())) return { ...NOT_OPENED, projects: [] };
  await signInOr(page, waitForText(page, 10_000));
  if (isSignIn(page)) return { ...SIGN_IN_REQUEST, projects: [], ...(await placeOf(page)) };
  const isAskedFor = ({ url }: JiraProject) => !site || jiraSiteOrigin(url || page.url()) === site;
  const projects = (await projectsOnPage(page)).filter(isAskedFor);
  const ok = projects.length > 0;
  const none =
    'I could not find project cards on the current Atlassian page. Open Jira’s Projects page in a tab, and ask me to list projects again.';
  return {
    ok,
    source: 'jira_browser',
    projects,
    ...(await placeOf(page)),
    message: ok ? projectsSentence(projects) : none,
  };
}

async function projectsOnPage(page: Page): Promise<JiraProject[]> {
  const links = await page
    .locator('a, button, [role="link"], [role="button"]')
    .evaluateAll((all) =>
      all.map((one) => ({
        text: one.textContent?.trim() || one.ariaLabel || '',
        href: (one as HTMLAnchorElement).href ?? '',
      })),
    )
    .catch(() => []);
  return projectsOfLinks(links);
}

/**
 * The Jira site on which the user works: open in a tab, or behind the projects that Atlassian's home page lists. Null
 * where there are several, as none of them was named. Atlassian's other pages also link to the sites of strangers.
 */
export async function jiraSiteOfPages(pages: readonly Page[], atlassianHome: string): Promise<string | null> {
  const sites = new Set<string | null>();
  for (const page of pages) {
    sites.add(jiraSiteOrigin(page.url()));
    if (URL.parse(page.url())?.origin !== new URL(atlassianHome).origin) continue;
    for (const { url } of await projectsOnPage(page)) sites.add(jiraSiteOrigin(url));
  }
  sites.delete(null);
  const [site = null] = sites;
  return sites.size === 1 ? site : null;
}

function projectsOfLinks(links: readonly { text: string; href: unknown }[]): JiraProject[] {
  const projects = new Map<string, JiraProject>();
  for (const link of links) {
    const [text, url] = [link.text.replace(/\s+/g, ' '), textOf(link.href)];
    const [, segment, key] = /\/(projects|browse)\/([A-Z][A-Z\d_-]{1,20})(?:[/?]|$)/i.exec(url) ?? [];
    const isProject =
      PROJECT_MARK.test(text) ||
      /\/jira\/(software|core)\/projects/i.test(url) ||
      segment?.toLowerCase() === 'projects';
    const name = text.replace(PROJECT_MARK, '').trim() || key?.toUpperCase();
    if (!isProject || !text || text.length > 160 || !name) continue;
    projects.set(`${key}:${name}`.toLowerCase(), { key: key?.toUpperCase() ?? null, name, url: url || null });
  }
  return [...projects.values()].slice(0, MOST_PROJECTS);
}

/** Searches Jira for an issue on its website. `site` is the Jira site that the user has open, if any. */
export async function searchJiraIssueOnPage(
  page: Page,
  query: string,
  { site, atlassianHome, extract }: { site: string | null; atlassianHome: string; extract: ExtractIssue },
): Promise<TaskExecution> {
  const origin = jiraSiteOrigin(site);
  const search = origin ? `${origin}/jira/search?searchString=` : `${atlassianHome}search?query=`;
  await page.goto(search + encodeURIComponent(query), OPENING).catch(ignore);
  if (!isAtlassianPage(page.url())) return { ...NOT_OPENED, query };
  const isDrawn = page.waitForLoadState('networkidle', { timeout: 15_000 }).catch(ignore);
  await signInOr(
    page,
    isDrawn.then(() => waitForText(page, 12_000)),
  );
  const place = await placeOf(page);
  if (isSignIn(page)) return { ...SIGN_IN_REQUEST, ...place, query };
  const visibleText = await textOfPage(page, 10_000);
  const extraction = await extract({ query, ...place, visibleText }).catch(
    (error): AIReply<'extractJiraIssueLookupWithAI'> => ({ ok: false, error: errorMessage(error) }),
  );
  if (!extraction.ok) {
    const message =
      textOf(membersOf(extraction).error) || 'Could not extract Jira issue details from the visible page.';
    return { ok: false, ...place, query, extraction, message };
  }
  const data = membersOf(extraction.data);
  if (data.needs_login) return { ...SIGN_IN_REQUEST, ...place, query, extraction };
  const ok = Boolean(data.found);
  const plainly = ok
    ? `${data.issue_key || 'Matching Jira issue'} is assigned to ${data.assignee || 'an assignee that was visible on the page'}.`
    : 'I could not find a matching Jira issue or assignee in the visible Jira results.';
  const evidenceCache: EvidenceCache = {
    action: 'jira_issue_lookup',
    ...place,
    visibleText,
    summary: textOf(data.evidence),
    extractedData: data,
  };
  return { ok, ...place, query, extraction, evidenceCache, message: textOf(data.answer) || plainly };
}

/** Goes through Atlassian's dialog for a new API token. The user copies the token: it is never returned or kept. */
export async function createJiraApiTokenInBrowser(page: Page, tokensUrl: string) {
  await page.goto(tokensUrl, OPENING).catch(ignore);
  await page.waitForLoadState('networkidle', { timeout: 12_000 }).catch(ignore);
  await waitForText(page, 12_000);
  const tokenLabel = `${BRAND_NAME} Local ${new Date().toISOString().slice(0, 10)}`;
  // The sign-in page has a field and a "Create an account", too.
  const isThere = page.url().startsWith(tokensUrl);
  const startClicked =
    isThere &&
    (await clickFirst(page, ['Create API token', 'Create API token with scopes', 'Create token', 'Create']));
  if (startClicked) await pause(1200);
  const labelFilled = startClicked && (await fillLabel(page, tokenLabel));
  const finalClicked = labelFilled && (await clickFirst(page, ['Create', 'Generate', 'Create API token']));
  if (finalClicked) await pause(1800);
  const created =
    finalClicked && /copy|copied|your new api token|token created/i.test(await textOfPage(page, 5000));
  const unfinished = startClicked
    ? 'The token dialog is open. Complete any Atlassian confirmation or login challenge, then copy the generated token into Connections.'
    : `Complete Atlassian login if needed, then run the Jira lookup again so ${BRAND_NAME} can continue token setup.`;
  const message = created
    ? 'Token is visible on Atlassian. Copy it now; Atlassian only shows it once.'
    : unfinished;
  const steps = { startClicked, labelFilled, finalClicked };
  return {
    ok: true,
    action: 'jira_api_token_setup',
    created,
    tokenLabel,
    ...steps,
    ...(await placeOf(page)),
    message,
  };
}

async function clickFirst(page: Page, labels: readonly string[]): Promise<boolean> {
  const control = await firstPresent(
    labels.flatMap((name) => [page.getByText(name, { exact: true }), page.getByRole('button', { name })]),
  );
  await control?.click({ timeout: 5000 }).catch(ignore);
  return control !== null;
}

async function fillLabel(page: Page, label: string): Promise<boolean> {
  const field = await firstPresent([
    ...['Label', 'Name'].map((name) => page.getByLabel(name)),
    ...['Label', 'Name'].map((name) => page.getByPlaceholder(name)),
    page.locator('input[type="text"], input:not([type]), textarea'),
  ]);
  await field?.fill(label, { timeout: 5000 }).catch(ignore);
  return field !== null;
}

async function firstPresent(locators: readonly Locator[]): Promise<Locator | null> {
  for (const locator of locators) if (await locator.count().catch(() => 0)) return locator.first();
  return null;
}

const textOfPage = (page: Page, timeout: number) => page.innerText('body', { timeout }).catch(() => '');

/**
 * Waits until the page is there, or turns out to be a sign-in. Whoever is not signed in is led away from it,
 * by its scripts too. There is nothing to wait for then.
 */
async function signInOr(page: Page, isThere: Promise<unknown>): Promise<void> {
  const isLedAway = page.waitForURL(isSignInAddress, { timeout: 30_000, waitUntil: 'commit' });
  await Promise.race([isLedAway.catch(ignore), isThere]);
}

/** Waits for a text. Atlassian's pages are drawn by their scripts, long after the document is there. */
async function waitForText(page: Page, timeoutMs: number): Promise<void> {
  const deadline = Date.now() + timeoutMs;
  while (Date.now() < deadline && (await textOfPage(page, 1000)).trim().length <= 100) await pause(250);
}
