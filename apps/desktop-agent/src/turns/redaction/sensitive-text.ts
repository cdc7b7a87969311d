import { textOf } from '#shared/checks.ts';
import { JIRA_CREDENTIAL } from '#shared/text/before-a-secret.ts';
import { ATLASSIAN_TOKEN, redactGithubCredentials } from './credential-patterns.ts';

/** Masks the credentials of GitHub and Atlassian wherever a text holds one. */
export function redactSensitiveText(value: unknown): string {
  return redactGithubCredentials(textOf(value))
    .replace(JIRA_CREDENTIAL, '$1[redacted]')
    .replace(ATLASSIAN_TOKEN, '[redacted]');
}
