import { textOf } from '#shared/checks.ts';
import type { SaveCredential } from './credential-access.ts';

export interface JiraConnection {
  readonly email: string;
  readonly siteUrl: string;
  readonly savedAt: string;
}

export interface JiraCredential extends JiraConnection {
  readonly apiToken: string;
}

const SITE = /^https:\/\/(?:[a-z\d](?:[a-z\d-]*[a-z\d])?\.)+atlassian\.net$/i;
const MINIMUM_TOKEN_LENGTH = 12;

interface Typed {
  readonly email?: unknown;
  readonly siteUrl?: unknown;
  readonly apiToken?: unknown;
}

/** What was typed, as it is saved. Throws what is wrong with it, in words for the person. */
export function checkedJiraCredential(typed: Typed) {
  const email = textOf(typed.email).trim();
  if (!email.includes('@')) throw new Error('A valid Atlassian account email is required.');
  const siteUrl = secureAddress(textOf(typed.siteUrl).trim().replace(/\/+$/, ''));
  if (!SITE.test(siteUrl)) throw new Error('Jira site URL must look like https://your-site.atlassian.net.');
  const apiToken = textOf(typed.apiToken).trim();
  if (apiToken.length < MINIMUM_TOKEN_LENGTH) throw new Error('A valid Atlassian API token is required.');
  return { email, siteUrl, apiToken };
}

export function createJiraCredential(saveCredential: SaveCredential) {
  return {
    /** Returns what may be shown of it. */
    async saveJiraCredential(typed: Typed): Promise<JiraConnection> {
      const { email, siteUrl, apiToken } = checkedJiraCredential(typed);
      const savedAt = new Date().toISOString();
      await saveCredential('jira', { email, siteUrl, apiToken, savedAt });
      return { email, siteUrl, savedAt };
    },
  };
}

function secureAddress(address: string): string {
  return address && `https://${address.replace(/^https?:\/\//i, '')}`;
}
