import { textOf } from '#shared/checks.ts';
import type { SaveCredential } from './credential-access.ts';

export interface JiraConnection {
  readonly email: string;
  readonly siteUrl: string;
  readonly savedAt: string;
}

const SITE = /^https:\/\/(?:[a-z\d](?:[a-z\d-]*[a-z\d])?\.)+atlassian\.net$/i;
const MINIMUM_TOKEN_LENGTH = 12;

export function createJiraCredential(saveCredential: SaveCredential) {
  return {
    /** Returns what may be shown of it. */
    async saveJiraCredential(input: {
      readonly email?: unknown;
      readonly siteUrl?: unknown;
      readonly apiToken?: unknown;
    }): Promise<JiraConnection> {
      const email = textOf(input.email).trim();
      if (!email.includes('@')) throw new Error('A valid Atlassian account email is required.');
      const siteUrl = secureAddress(textOf(input.siteUrl).trim().replace(/\/+$/, ''));
      if (!SITE.test(siteUrl))
        throw new Error('Jira site URL must look like https://your-site.atlassian.net.');
      const apiToken = textOf(input.apiToken).trim();
      if (apiToken.length < MINIMUM_TOKEN_LENGTH) {
        throw new Error('A valid Atlassian API token is required.');
      }
      const savedAt = new Date().toISOString();
      await saveCredential('jira', { email, siteUrl, apiToken, savedAt });
      return { email, siteUrl, savedAt };
    },
  };
}

function secureAddress(address: string): string {
  return address && `https://${address.replace(/^https?:\/\//i, '')}`;
}
