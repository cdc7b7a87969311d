import { GITHUB_ACCESS_KEY, LABELLED_SECRET } from '#shared/text/before-a-secret.ts';

const GITHUB_TOKEN = /\b(?:github_pat|gh[pousr])_\w{20,}\b/gi;

/** A task's text as it may be kept and shown again. What is redacted already stays as it is. */
export function redactSensitiveTaskText(text: unknown): string {
  return String(text ?? '')
    .replace(GITHUB_ACCESS_KEY, 'GitHub access key: [redacted]')
    .replace(LABELLED_SECRET, '$1 [redacted]')
    .replace(GITHUB_TOKEN, '[redacted GitHub token]');
}
