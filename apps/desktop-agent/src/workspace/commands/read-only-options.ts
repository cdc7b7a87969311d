// The options that read-only commands may have. None of them names a file, follows a link or starts a program.
// What is not listed is refused, and with it every abbreviation.

export interface AllowedOptions {
  /** Options that take no value, or one that is attached with `=`. */
  readonly plain: readonly string[];
  /** Options that take the next argument, unless their value is attached. */
  readonly valued: readonly string[];
  /** Short options that take what is attached to them, and never the next argument. */
  readonly attached: readonly string[];
}

function options(plain: string, valued = '', attached = ''): AllowedOptions {
  const words = (text: string) => text.match(/\S+/g) ?? [];
  return { plain: words(plain), valued: words(valued), attached: words(attached) };
}

const COUNTS = '-0 -1 -2 -3 -4 -5 -6 -7 -8 -9';

const DIFFS = `-p -u -s -w -b -z -R -W --patch --no-patch --stat --numstat --shortstat --dirstat --summary --raw
  --name-only --name-status --diff-filter --unified --color --no-color --word-diff --check --minimal --patience
  --histogram --ignore-all-space --ignore-space-change --ignore-blank-lines --function-context --find-renames
  --find-copies --no-renames --relative --abbrev --full-index --no-prefix --no-ext-diff --no-textconv`;

const HISTORY = options(
  `${DIFFS} ${COUNTS} -i -E -F -m --oneline --graph --decorate --no-decorate --all --branches --tags --remotes --pretty
  --format --date --abbrev-commit --reverse --merges --no-merges --first-parent --follow --left-right --cherry-pick
  --topo-order --date-order --parents --all-match --invert-grep --regexp-ignore-case --relative-date --quiet`,
  '-n -S -G --max-count --skip --since --until --after --before --author --committer --grep',
  '-U -M -C',
);

export const GIT_OPTIONS = new Map<string, AllowedOptions>([
  ['log', HISTORY],
  ['show', HISTORY],
  ['diff', options(`${DIFFS} --cached --staged --merge-base --exit-code --quiet`, '-S -G', '-U -M -C')],
  [
    'blame',
    options(
      '-b -e -f -l -n -p -s -t -w --porcelain --line-porcelain --show-email --show-name --root --date',
      '-L',
      '-M -C',
    ),
  ],
  [
    'grep',
    options(
      `${COUNTS} -c -E -F -G -h -H -i -I -l -L -n -o -p -P -q -v -w -W -z --count --extended-regexp --fixed-strings
      --perl-regexp --ignore-case --invert-match --word-regexp --line-number --column --files-with-matches
      --files-without-match --name-only --only-matching --full-name --heading --break --cached --untracked --color
      --no-color --and --or --not --all-match`,
      '-e -A -B -C -m --context --after-context --before-context --max-count --max-depth',
    ),
  ],
  [
    'ls-files',
    options(`-c -d -i -m -o -s -t -u -z --cached --deleted --modified --others --ignored --stage --unmerged --directory
      --exclude-standard --full-name --error-unmatch --eol`),
  ],
  [
    'rev-parse',
    options(`-q --quiet --verify --short --abbrev-ref --symbolic --symbolic-full-name --show-toplevel --show-prefix
      --show-cdup --git-dir --is-inside-work-tree --is-bare-repository --is-shallow-repository --all --branches --tags`),
  ],
  [
    'status',
    options(
      '-b -s -z --short --branch --long --porcelain --untracked-files --ignored --show-stash --no-renames',
      '',
      '-u',
    ),
  ],
]);

export const GH_COMMANDS = [
  ...['issue list', 'issue view', 'pr checks', 'pr diff', 'pr list', 'pr view'],
  ...['repo view', 'run list', 'run view'],
];

/**
 * The options of `gh` that only read, without `--jq` and `--template`: an expression can read the environment, and with
 * it the user's token.
 */
export const GH_OPTIONS = options(
  '-c -d -v --comments --draft --verbose --log --log-failed --name-only --patch --required --exit-status',
  `-R -L -s -l -A -B -H -S -b --repo --json --limit --state --status --label --assignee --author --base --head --search
  --mention --milestone --branch --workflow --user --event --job --color`,
);

export const RG_OPTIONS = options(
  `-a -c -F -H -i -I -l -n -N -o -P -q -s -S -u -U -v -w -x --count --count-matches --fixed-strings --ignore-case
  --smart-case --case-sensitive --files --files-with-matches --files-without-match --line-number --no-line-number --column
  --heading --no-heading --with-filename --no-filename --only-matching --invert-match --word-regexp --line-regexp
  --multiline --pcre2 --hidden --no-ignore --json --stats --trim --vimgrep --text --quiet`,
  `-e -g -t -T -A -B -C -m -M --regexp --glob --iglob --type --type-not --context --after-context --before-context
  --max-count --max-depth --max-columns --max-filesize --color --sort`,
);

export const LS_OPTIONS = options(
  '-1 -a -A -c -d -F -G -h -i -l -n -p -r -R -s -S -t -u --all --almost-all --human-readable --recursive --reverse --color',
);
