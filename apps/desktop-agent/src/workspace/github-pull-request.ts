import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { EvidenceCache } from '#shared/turns/execution.ts';
import { commandErrorMessage, executeFile } from './commands/run-program.ts';
import { answering, failed, type ToolInputs, type ToolResult } from './tool-results.ts';
import { resolveWorkspacePath, type WorkspaceSettings } from './workspace-path.ts';

const FIELDS = [
  ...[
    'additions',
    'author',
    'baseRefName',
    'changedFiles',
    'createdAt',
    'deletions',
    'headRefName',
    'isDraft',
  ],
  ...['mergeable', 'number', 'reviewDecision', 'state', 'statusCheckRollup', 'title', 'updatedAt', 'url'],
].join(',');

/** Sums a pull request up through GitHub's command-line client, with the sign-in that the user has there. */
export function fetchGitHubPullRequest(
  settings: WorkspaceSettings,
  parameters: ToolInputs,
): Promise<ToolResult> {
  return answering('workspace_path_invalid', async () => {
    const selector = selectorOf(textOf(parameters.pr || parameters.url || parameters.number).trim());
    if (!selector) return failed('github_pr_required', 'Provide a GitHub pull request URL or number.', true);
    const repository = /^[\w.-]+\/[\w.-]+$/.exec(
      textOf(parameters.repository || parameters.repo).trim(),
    )?.[0];
    const folder = parameters.cwd ? await resolveWorkspacePath(textOf(parameters.cwd), settings) : null;
    if (/^\d+$/.test(selector) && !repository && !folder) {
      const message = 'Provide repository as owner/name, or choose a local repository folder.';
      return failed('github_repository_required', message, true);
    }
    const args = ['pr', 'view', selector, '--json', FIELDS, ...(repository ? ['--repo', repository] : [])];
    const pullRequest = await executeFile('gh', args, folder?.path, settings)
      .then(({ stdout }) => summaryOf(membersOf(JSON.parse(stdout))))
      .catch((error) => {
        const message = commandErrorMessage(error, 'GitHub CLI could not fetch that pull request.');
        throw codedError('github_pr_fetch_failed', message);
      });
    const { url, title } = pullRequest;
    const message = describe(pullRequest);
    const evidenceCache: EvidenceCache = {
      action: 'get_github_pull_request',
      url,
      title,
      summary: message,
      extractedData: pullRequest,
    };
    return { ok: true, pullRequest, url, title, message, evidenceCache };
  });
}

function selectorOf(text: string): string | null {
  if (/^\d+$/.test(text)) return text;
  const url = URL.parse(text.replace(/^([\w.-]+\/[\w.-]+)#(\d+)$/, 'https://github.com/$1/pull/$2'));
  const path =
    url?.origin === 'https://github.com' && /^(\/[\w.-]+){2}\/pull\/\d+(?=\/?$)/.exec(url.pathname)?.[0];
  return path ? url.origin + path : null;
}

export type PullRequest = ReturnType<typeof summaryOf>;

function summaryOf(told: JsonRecord) {
  const { login, name } = membersOf(told.author);
  const checks: Record<string, number> = {};
  for (const { conclusion, state, status } of listOf(told.statusCheckRollup).map(membersOf)) {
    const outcome = textOf(conclusion || state || status || 'UNKNOWN').toUpperCase();
    checks[outcome] = (checks[outcome] ?? 0) + 1;
  }
  return {
    number: Number(told.number),
    title: textOf(told.title || 'Untitled pull request'),
    url: textOf(told.url),
    state: textOf(told.state || 'UNKNOWN'),
    draft: told.isDraft === true,
    author: textOf(login || name || 'unknown'),
    base: textOf(told.baseRefName),
    head: textOf(told.headRefName),
    mergeable: textOf(told.mergeable || 'UNKNOWN'),
    reviewDecision: textOf(told.reviewDecision),
    additions: Number(told.additions) || 0,
    deletions: Number(told.deletions) || 0,
    changedFiles: Number(told.changedFiles) || 0,
    checks,
    createdAt: told.createdAt ?? null,
    updatedAt: told.updatedAt ?? null,
  };
}

function describe(pull: ReturnType<typeof summaryOf>): string {
  const checks = Object.entries(pull.checks).map(([state, count]) => `${count} ${state.toLowerCase()}`);
  return [
    `PR #${pull.number}: ${pull.title}`,
    `${pull.state}${pull.draft ? ' · draft' : ''} · ${pull.head} → ${pull.base}`,
    `${pull.changedFiles} files, +${pull.additions}/-${pull.deletions} · ${checks.join(', ') || 'no checks reported'}`,
    pull.url,
  ].join('\n');
}
