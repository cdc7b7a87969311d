import { GITHUB_ACCESS_KEY } from '#shared/text/before-a-secret.ts';

const GITHUB_TOKEN = /\b(?:github_pat|gh[pousr])_\w{12,}\b/gi;

export const ATLASSIAN_TOKEN = /\bATATT3x[\w=-]{20,}\b/g;

export function redactGithubCredentials(text: string): string {
  return text
    .replace(GITHUB_ACCESS_KEY, 'GitHub access key: [redacted]')
    .replace(GITHUB_TOKEN, '[redacted GitHub token]');
}
