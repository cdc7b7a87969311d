// What git is told before it runs in a folder that somebody else may have packed: settings that keep it from starting
// programs and from reading elsewhere, and of the repository's own settings only those that it cannot do without.
import { devNull } from 'node:os';

/** Settings for git that count more than the person's own, which were not made for such a folder. */
const SETTINGS = [
  ...['core.fsmonitor=false', 'diff.external=', `core.hooksPath=${devNull}`],
  // Another repository may lie where a submodule should, and has settings of its own.
  ...['submodule.recurse=false', 'diff.submodule=short', 'status.submoduleSummary=false'],
  // Git would merge anew, with the programs for that.
  'log.diffMerges=separate',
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

/** How the repository is stored, how its files are compared, and the names of its remotes. No program, no path. */
const NEEDED = [
  /^core\.(?:repositoryformatversion|filemode|ignorecase|symlinks|precomposeunicode|autocrlf|eol|quotepath|checkstat|trustctime)$/,
  /^extensions\.(?:objectformat|refstorage)$/,
  /^(?:remote\..+\.(?:url|pushurl|fetch)|branch\..+\.(?:remote|merge|pushremote)|remote\.pushdefault)$/s,
];

/** The text of a file of settings with what is needed of those that `git config --list -z` gave. */
export function neededSettings(listing: string): string {
  const quoted = (text: string) => `"${text.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`;
  return listing
    .split('\0')
    .flatMap((entry) => {
      const [, name = '', value] = /^([^\n]+)(?:\n(.*))?$/s.exec(entry) ?? [];
      if (!NEEDED.some((needed) => needed.test(name))) return [];
      const [, section = '', part, key = ''] = /^([^.]+)(?:\.(.+))?\.([^.]+)$/s.exec(name) ?? [];
      return [
        `[${section}${part === undefined ? '' : ` ${quoted(part)}`}]`,
        value === undefined ? key : `${key} = ${quoted(value)}`,
      ];
    })
    .join('\n');
}
