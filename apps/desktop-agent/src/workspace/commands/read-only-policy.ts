// Which commands run without the user's approval and without a sandbox, because they can only read the working folder.
import { lstat, realpath } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve, sep } from 'node:path';

import { textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ToolInputs } from '../tool-results.ts';
import { canonicalAncestor, isWithin } from '../workspace-path.ts';
import {
  type AllowedOptions,
  GH_COMMANDS,
  GH_OPTIONS,
  GIT_OPTIONS,
  LS_OPTIONS,
  RG_OPTIONS,
} from './read-only-options.ts';

export interface Invocation {
  readonly program: string;
  readonly args: readonly string[];
}

/** A command that only reads, with every argument that the program may take for a file. */
export type ReadOnlyInvocation = Invocation & { readonly paths: readonly string[] };

const SHELL_SYNTAX = /[\n\r|&;<>`$(){}]/;

const ON_GITHUB = /^(?:(?:https:\/\/)?github\.com\/.*|[\w.-]+(?:\/[\w.-]+)?)$/;

const notAllowed = (message: string) => codedError('workspace_command_not_allowed', message);

/** The programs that may run. Each gives the arguments that may be paths, or throws. */
const PROGRAMS = new Map<string, (args: readonly string[]) => readonly string[]>([
  ['git', readGitArguments],
  [
    'gh',
    (args) => {
      if (!GH_COMMANDS.includes(args.slice(0, 2).join(' '))) {
        throw notAllowed('Only read-only gh view, list, diff, and checks commands are allowed.');
      }
      const refusal = [/^(-w|--web)$/, 'gh --web is not supported by the local command runner.'] as const;
      const { operands, values } = readArguments(args.slice(2), GH_OPTIONS, refusal);
      const repositories = [
        ...values.flatMap(({ option, value }) => (option === '-R' || option === '--repo' ? value : [])),
        ...operands.filter((operand) => args[0] === 'repo' || /^https?:/i.test(operand)),
      ];
      // Whoever names the host is sent the rest of the command, and perhaps a token.
      if (!repositories.every((name) => ON_GITHUB.test(name))) {
        throw notAllowed('Name a repository as owner/name, or by its address on github.com.');
      }
      return operands;
    },
  ],
  [
    'rg',
    (args) => {
      const refusal = [
        /^(-[Lfz]|--(pre|hostname-bin|follow|file|ignore-file))$/,
        'rg subprocess options are not allowed.',
      ] as const;
      const { operands, given } = readArguments(args, RG_OPTIONS, refusal);
      const beginsWithPattern = !['-e', '--regexp', '--files'].some((option) => given.includes(option));
      return operands.slice(beginsWithPattern ? 1 : 0);
    },
  ],
  [
    'ls',
    (args) => readArguments(args, LS_OPTIONS, [/^--hyperlink$/, 'ls hyperlinks are not supported.']).operands,
  ],
  [
    'pwd',
    (args) => {
      if (args.length > 0) throw notAllowed('pwd does not accept arguments here.');
      return [];
    },
  ],
]);

/** Takes `program` and `args`, or one text as `command`. Throws for what the policy does not allow. */
export function normalizeReadOnlyCommand(command: ToolInputs): ReadOnlyInvocation {
  const [first = '', ...args] = Array.isArray(command.args)
    ? [command.program, ...command.args].map(textOf)
    : tokenizeCommand(textOf(command.command));
  const program = basename(first).trim();
  if (!program) throw codedError('workspace_command_required', 'Provide a command to run.');
  for (const argument of args) refuseShellSyntax(argument);
  const readPaths = PROGRAMS.get(program);
  if (!readPaths) throw notAllowed('Allowed read-only commands are git, gh, rg, ls, and pwd.');
  return { program, args, paths: readPaths(args) };
}

function readGitArguments([subcommand = '', ...args]: readonly string[]): readonly string[] {
  if (subcommand === 'remote') {
    const [action, ...rest] = args;
    const names = rest.filter((word) => word !== '--all' && word !== '--push');
    const lists = rest.length === 0 && [undefined, '-v', '--verbose'].includes(action);
    if (lists || (action === 'get-url' && names.length === 1 && /^[\w.][\w.-]*$/.test(names.join())))
      return [];
    throw notAllowed('Only git remote, git remote -v, and git remote get-url are allowed.');
  }
  const allowed = GIT_OPTIONS.get(subcommand);
  if (!allowed) throw notAllowed(`git ${subcommand} is not in the read-only command policy.`);
  const helpers = /^(-O|--(ext-diff|textconv|open.*|no-index|output))$/;
  const refusal = [helpers, 'Git helpers, text converters, and pagers are not allowed.'] as const;
  const { operands, given } = readArguments(args, allowed, refusal);
  // It would begin at the top of the repository, which may lie above the opened folder.
  if (args.some((argument) => argument.startsWith('--relative='))) {
    throw notAllowed('Name the folder after -- instead of in --relative.');
  }
  return operands.slice(subcommand === 'grep' && !given.includes('-e') ? 1 : 0);
}

/** Reads the options as the program will, also those that stand together, as in `-nO`. */
function readArguments(
  args: readonly string[],
  allowed: AllowedOptions,
  [notorious, why]: readonly [RegExp, string],
) {
  const waiting = [...args];
  const operands: string[] = [];
  const given: string[] = [];
  const values: { option: string; value: string }[] = [];

  /** Whether what follows the option in its argument is its value. */
  function accept(option: string, attached: string | undefined): boolean {
    given.push(option);
    if (allowed.plain.includes(option)) return false;
    if (allowed.attached.includes(option)) return true;
    if (!allowed.valued.includes(option)) {
      throw notAllowed(notorious.test(option) ? why : `${option} is not in the read-only command policy.`);
    }
    // Should the program take no value here after all, it must not find an option in its place.
    const value = attached ?? waiting.shift() ?? '';
    if (attached === undefined && value.startsWith('-') && option !== '-e') {
      throw notAllowed(`Attach a value that begins with a hyphen to ${option}.`);
    }
    values.push({ option, value });
    return true;
  }

  for (let next = waiting.shift(); next !== undefined; next = waiting.shift()) {
    if (next === '--') operands.push(...waiting.splice(0));
    else if (next.startsWith('--')) accept(next.replace(/=.*/s, ''), /=(.*)/s.exec(next)?.[1]);
    else if (/^-./.test(next))
      [...next.slice(1)].some((letter, place, all) =>
        accept(`-${letter}`, all.slice(place + 1).join('') || undefined),
      );
    else operands.push(next);
  }
  // Should the program take `--` for an option's value after all, it must not find options behind it.
  const disguised = operands.find((operand) => /^-./.test(operand));
  if (disguised)
    throw notAllowed(`Write ${disguised} after -e if it is a pattern, or after ./ if it is a file.`);
  return { operands, given, values };
}

function refuseShellSyntax(text: string): void {
  if (SHELL_SYNTAX.test(text)) {
    throw notAllowed('Shell operators, interpolation, and command substitution are not supported.');
  }
}

/**
 * A piece of a command: white space, a stretch in single quotes, one in double quotes, an escaped character,
 * or any other but a quote.
 */
const PIECE = /(\s+)|'([^']*)'|"((?:\\.|[^"\\])*)"|\\(.)|([^'"])/gsy;

export function tokenizeCommand(text: string): string[] {
  refuseShellSyntax(text.trim());
  const tokens = [''];
  let read = 0;
  for (const [piece, space, single, double, escaped, other] of text.matchAll(PIECE)) {
    read += piece.length;
    tokens.push(
      space ? '' : `${tokens.pop()}${single ?? double?.replace(/\\(.)/gs, '$1') ?? escaped ?? other}`,
    );
  }
  if (read < text.length)
    throw codedError('workspace_command_invalid', 'The command contains an unclosed quote.');
  return tokens.filter(Boolean);
}

export async function validateCommandPaths(
  { program, paths }: ReadOnlyInvocation,
  cwd: string,
): Promise<void> {
  const folder = await realpath(cwd);
  const outside = (advice = '') =>
    codedError(
      'workspace_command_path_not_allowed',
      `Command paths must stay inside the selected working folder.${advice}`,
    );
  const isBelowRepository = program === 'git' && !(await lstat(join(folder, '.git')).catch(() => null));
  if (isBelowRepository && paths.some(mayLeadAbove))
    throw outside(' Name a file of a revision as HEAD:./file.');
  for (const path of paths) {
    if (path.includes('\0')) throw codedError('workspace_path_invalid', 'The command path is invalid.');
    // After a link, `..` leads elsewhere for the system than for a program that tidies the path first.
    for (const reading of [resolve(cwd, path), isAbsolute(path) ? path : cwd + sep + path]) {
      if (!isWithin(folder, await canonicalAncestor(reading))) throw outside();
    }
  }
}

/**
 * Whether an argument may lead above the folder. For git, `:/a` and `HEAD:a` begin at the top of the
 * repository. `HEAD:./a` and the exclusion `:!a` do not.
 */
function mayLeadAbove(operand: string): boolean {
  const staysHere =
    /^(?:[^:]+:\.\/|:[!^](?![!^]*\/))[^:]*$/.test(operand) && !/(?:^|[:/\\])\.\.(?:$|[/\\])/.test(operand);
  return operand.includes(':') && !staysHere;
}
