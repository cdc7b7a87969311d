// Where the user's Codex program is, and the little that it is told of our environment.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';

const SYSTEMS: Readonly<Record<string, string>> = {
  darwin: 'apple-darwin',
  linux: 'unknown-linux-musl',
  win32: 'pc-windows-msvc',
};
const PROCESSORS: Readonly<Record<string, string>> = { arm64: 'aarch64', x64: 'x86_64' };

const PASSED_ON = [
  ...['HOME', 'USERPROFILE', 'HOMEDRIVE', 'HOMEPATH', 'PATH', 'SystemRoot', 'SYSTEMROOT'],
  ...['TEMP', 'TMP', 'TMPDIR', 'LANG', 'LC_ALL', 'CODEX_HOME'],
];

/**
 * The program that `ORVAN_CODEX` names, else the one in a place where Codex is usually installed. The search path is
 * never asked: a repository can put itself there.
 */
export function codexExecutable(
  platform: string = process.platform,
  arch: string = process.arch,
  env = process.env,
): string {
  if (!SYSTEMS[platform] || !PROCESSORS[arch]) throw new Error('Unsupported Codex platform.');
  const { ORVAN_CODEX: named = '' }: EnvironmentVariables = env;
  if (isAbsolute(named)) return named;

  const program = join('bin', platform === 'win32' ? 'codex.exe' : 'codex');
  const inPackage = join(
    `@openai/codex-${platform}-${arch}/vendor/${PROCESSORS[arch]}-${SYSTEMS[platform]}`,
    program,
  );
  const usual =
    platform === 'win32'
      ? [join(env.APPDATA ?? '', 'npm')]
      : ['/opt/homebrew', '/usr/local', '/usr', join(homedir(), '.local')];
  const prefixes = [env.npm_config_global_prefix ?? '', ...usual].filter(isAbsolute);
  const packages = prefixes.map((prefix) => join(prefix, platform === 'win32' ? '' : 'lib', 'node_modules'));
  const found = [
    ...packages.flatMap((folder) => [
      join(folder, '@openai/codex/node_modules', inPackage),
      join(folder, inPackage),
    ]),
    ...prefixes.map((prefix) => join(prefix, program)),
  ].find(existsSync);
  if (!found) throw new Error('Codex is not installed.');
  return found;
}

/** The environment of Codex and the commands that it runs, without any of our own variables or credentials. */
export function codexEnvironment(env = process.env): NodeJS.ProcessEnv {
  return Object.fromEntries(
    PASSED_ON.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]])),
  );
}
