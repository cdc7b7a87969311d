import { isRecord, textOf } from '#shared/checks.ts';
import { JIRA_CREDENTIAL } from '#shared/text/before-a-secret.ts';
import { redactSensitiveText } from './sensitive-text.ts';

/** A Jira credential typed into a message, to be used once. */
export interface InlineJiraCredential {
  siteUrl: string | null;
  email: string;
  apiToken: string;
  redactedMessage: string;
}

export function extractInlineJiraCredential(request: {
  message?: unknown;
  activeBrowserUrl?: unknown;
}): InlineJiraCredential | null {
  const message = textOf(request.message);
  const apiToken = [...message.matchAll(JIRA_CREDENTIAL)].at(-1)?.[2];
  if (!apiToken) return null;
  return {
    siteUrl: resolveAtlassianSiteUrl(request.activeBrowserUrl, message),
    email: message.match(/\b[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}\b/i)?.[0] ?? '',
    apiToken,
    redactedMessage: redactSensitiveText(message),
  };
}

/**
 * The origin of the Jira site that the first of these speaks of, or null: addresses, texts that mention one, or
 * records that have one.
 */
export function resolveAtlassianSiteUrl(...candidates: unknown[]): string | null {
  const texts = candidates.flat(2).flatMap(textsOf);
  for (const text of texts) {
    const site = siteIn(text) ?? siteBehindSignIn(text);
    if (site) return site;
  }
  return null;
}

function textsOf(candidate: unknown): string[] {
  const values = isRecord(candidate)
    ? [candidate.siteUrl, candidate.url, candidate.url_or_query]
    : [candidate];
  return values.map((value) => textOf(value).trim()).filter(Boolean);
}

function siteIn(text: string): string | null {
  const mentioned = text.match(/https:\/\/[^\s"'<>]*\.atlassian\.net[^\s"'<>]*/i)?.[0];
  const url = URL.parse(mentioned ?? text);
  return url?.protocol === 'https:' && url.hostname.endsWith('.atlassian.net') ? url.origin : null;
}

/** The site to which a sign-in leads back. A page that signs the person in names the page to return to. */
function siteBehindSignIn(text: string): string | null {
  const query = URL.parse(text)?.searchParams;
  if (!query) return null;
  const returns = ['continue', 'redirect_uri', 'redirect'].map((name) => query.get(name));
  return resolveAtlassianSiteUrl(returns);
}
