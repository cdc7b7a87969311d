import type { SecretsBackend } from '#shell/types/index.ts';

/** A line for each protection that a person would expect and that this run lacks. */
export function missingProtections(run: {
  readonly sandboxed: boolean;
  readonly secrets: SecretsBackend;
}): string[] {
  const lines: string[] = [];
  if (!run.sandboxed)
    lines.push(
      'Web pages run without the browser’s sandbox, which root cannot have: start as an ordinary user.',
    );
  if (run.secrets === 'key-file' || run.secrets === 'none')
    lines.push('No system keyring is in use: cookies and secrets are protected by file permissions only.');
  return lines;
}
