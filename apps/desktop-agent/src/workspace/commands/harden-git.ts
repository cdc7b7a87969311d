// A repository's own settings may name programs, which git would start even for a command that only reads. Whoever
// packed the folder wrote them, or a command that was only approved for the sandbox.
import { devNull } from 'node:os';

const SETTINGS = [
  ...['core.fsmonitor=false', 'diff.external=', `core.hooksPath=${devNull}`],
  // A submodule has settings of its own.
  ...['diff.submodule=short', 'status.submoduleSummary=false'],
  // A folder that only looks like a repository is none.
  'safe.bareRepository=explicit',
  // Authors would be named as the lines of that file say.
  'mailmap.file=',
];

const NO_CONVERTERS = ['--no-ext-diff', '--no-textconv'];
const NOT_INTO_SUBMODULES = '--ignore-submodules=dirty';

const WITHOUT_HELPERS = new Map([
  ['diff', [...NO_CONVERTERS, NOT_INTO_SUBMODULES]],
  ['log', NO_CONVERTERS],
  ['show', NO_CONVERTERS],
  ['blame', ['--no-textconv']],
  ['status', [NOT_INTO_SUBMODULES]],
]);

export function hardenedGitArgs([subcommand = '', ...args]: readonly string[]): string[] {
  const settings = SETTINGS.flatMap((setting) => ['-c', setting]);
  return ['--no-pager', ...settings, subcommand, ...(WITHOUT_HELPERS.get(subcommand) ?? []), ...args];
}

export const LIST_GIT_SETTINGS = ['config', '--list', '--name-only', '--show-scope'];

/** The variables that blank the repository's filters and signature checkers. Those of the user's own settings stay. */
export function withoutRepositoryPrograms(listing: string): NodeJS.ProcessEnv {
  const names = listing
    .split('\n')
    .flatMap((line) => /^(?:local|worktree)\t(filter\..+|gpg\..*program)$/s.exec(line)?.[1] ?? []);
  // A name that is not UTF-8 could not be given back, and its program would run.
  if (names.some((name) => name.includes('\ufffd')))
    throw new Error('The repository names an unreadable filter.');
  return Object.fromEntries([
    ['GIT_CONFIG_COUNT', String(names.length)],
    ...names.flatMap((name, place) => [
      [`GIT_CONFIG_KEY_${place}`, name],
      [`GIT_CONFIG_VALUE_${place}`, ''],
    ]),
  ]);
}
