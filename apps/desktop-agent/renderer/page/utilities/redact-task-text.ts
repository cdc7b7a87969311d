import { BEFORE_A_SECRET } from '#shared/text/before-a-secret.ts';

const SECRET = String.raw`${BEFORE_A_SECRET}[\w.=-]{12,}`;
const GITHUB_KEY = new RegExp(String.raw`github\s+access\s+key${SECRET}`, 'gi');
const LABELLED_SECRET = new RegExp(String.raw`\b((?:bearer|access|api)\s+(?:key|token))${SECRET}`, 'gi');
const GITHUB_TOKEN = /\b(?:github_pat|gh[pousr])_\w{20,}\b/gi;

/** A task's text as it may be kept and shown again. What is redacted already stays as it is. */
export function redactSensitiveTaskText(text: unknown): string {
  return String(text ?? '')
    .replace(GITHUB_KEY, 'GitHub access key: [redacted]')
    .replace(LABELLED_SECRET, '$1 [redacted]')
    .replace(GITHUB_TOKEN, '[redacted GitHub token]');
}
