import { textOf } from '#shared/checks.ts';
import { ATLASSIAN_TOKEN, JIRA_CREDENTIAL, redactGithubCredentials } from './credential-patterns.ts';

/** Masks the credentials of GitHub and Atlassian wherever a text holds one. */
export function redactSensitiveText(value: unknown): string {
  return redactGithubCredentials(textOf(value))
    .replace(JIRA_CREDENTIAL, '$1[redacted]')
    .replace(ATLASSIAN_TOKEN, '[redacted]');
}
