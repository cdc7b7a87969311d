import { BEFORE_A_SECRET, GITHUB_ACCESS_KEY } from '#shared/text/before-a-secret.ts';

const GITHUB_TOKEN = /\b(?:github_pat|gh[pousr])_\w{12,}\b/gi;

/** Everything up to the credential, then the credential. */
export const JIRA_CREDENTIAL = new RegExp(
  String.raw`((?:jira|atlassian)\s+(?:api\s+)?(?:key|token)${BEFORE_A_SECRET})([\w=-]{20,})`,
  'gi',
);

export const ATLASSIAN_TOKEN = /\bATATT3x[\w=-]{20,}\b/g;

export function redactGithubCredentials(text: string): string {
  return text
    .replace(GITHUB_ACCESS_KEY, 'GitHub access key: [redacted]')
    .replace(GITHUB_TOKEN, '[redacted GitHub token]');
}
