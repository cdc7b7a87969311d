// Brings a fresh checkout to the point where the project's own Node can take over, then hands it the command.
// Plain JavaScript without packages: it runs on whatever Node the machine has, from version 20 on.
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { constants } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findBrowser, missingBrowserMessage } from '../apps/desktop-agent/shell/find-browser.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const projectNode = join(root, 'node_modules/node/bin', process.platform === 'win32' ? 'node.exe' : 'node');

const HELP = `npm start                           opens Orvanta
npm start -- https://example.com    opens an address, or an HTML or PDF file by its full path

README.md tells how to connect a language model, docs/ what else can be set.`;

const [command = 'start', ...args] = process.argv.slice(2);
const startedBy = npmAbove();

if (command === 'start' && args.some((word) => word === '--help' || word === '-h')) {
  console.log(HELP);
  process.exit();
}
if (!packagesAreCurrent()) await installPackages();
if (!['build', 'package'].includes(command) && !findBrowser()) await installBrowser();
handOver(join(root, 'scripts', `${command}.ts`), args);

/** True when what is installed is what the lock file names; packages for other systems may be absent. */
function packagesAreCurrent() {
  const installed = readPackages('node_modules/.package-lock.json');
  const wanted = readPackages('package-lock.json');
  if (!installed || !wanted || !existsSync(projectNode)) return false;
  return Object.entries(wanted).every(([path, entry]) => {
    if (path === '') return true;
    const present = installed[path];
    return present ? present.integrity === entry.integrity : entry.optional === true;
  });
}

/**
 * @param {string} file
 * @returns {Record<string, { integrity?: string, optional?: boolean }> | undefined}
 */
function readPackages(file) {
  try {
    return JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
  } catch {
    return undefined;
  }
}

async function installPackages() {
  say('Installing the packages. This takes about a minute, once and after they change.');
  const npm = process.env.npm_execpath;
  const flags = ['ci', '--no-fund', '--no-audit', '--loglevel=error'];
  const result = await (npm
    ? run(process.execPath, [npm, ...flags])
    : run('npm', flags, { shell: process.platform === 'win32' }));
  if (result.ok && existsSync(projectNode)) return;
  fail(`The packages could not be installed.\n${result.output}`);
}

async function installBrowser() {
  const canInstall =
    process.platform === 'linux' && process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');
  if (!canInstall || process.env.ORVAN_BROWSER) fail(missingBrowserMessage());
  say('Installing Chromium, whose engine draws the application. This takes about a minute, once.');
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  await run('apt-get', ['update', '-q'], { env });
  const result = await run('apt-get', ['install', '-y', '-q', '--no-install-recommends', 'chromium'], {
    env,
  });
  if (!findBrowser()) fail(`${missingBrowserMessage()}\n${result.output}`);
}

/**
 * Waits for a program that says nothing, with a dot every few seconds for whoever waits, too.
 * @param {string} program
 * @param {string[]} programArgs
 * @param {import('node:child_process').SpawnOptions} [options]
 * @returns {Promise<{ ok: boolean, output: string }>}
 */
function run(program, programArgs, options = {}) {
  const child = spawn(program, programArgs, {
    cwd: root,
    ...options,
    stdio: ['ignore', 'pipe', 'pipe'],
    // What installs packages runs other people's scripts.
    env: { ...(options.env ?? process.env), ORVAN_MODEL_KEY: undefined },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr])
    stream?.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  const dots = process.stdout.isTTY ? setInterval(() => process.stdout.write('.'), 3_000) : undefined;
  return new Promise((resolve) => {
    /** @param {boolean} ok */
    const end = (ok) => {
      clearInterval(dots);
      if (dots) console.log();
      resolve({ ok, output: output.trim().split('\n').slice(-20).join('\n') });
    };
    child.once('error', (error) => {
      output = error.message;
      end(false);
    });
    child.once('close', (code) => end(code === 0));
  });
}

/**
 * @param {string} script
 * @param {string[]} scriptArgs
 */
function handOver(script, scriptArgs) {
  const path = `${join(root, 'node_modules/.bin')}${delimiter}${process.env.PATH ?? ''}`;
  const child = spawn(projectNode, [script, ...scriptArgs], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, PATH: path },
  });
  // A terminal interrupts the whole group: this process only stays until the child has ended in its own order.
  process.on('SIGINT', () => {});
  for (const signal of /** @type {const} */ (['SIGTERM', 'SIGHUP']))
    process.on(signal, () => child.kill(signal));
  // An npm that is told to end tells only the shell it runs us in, and one that is killed tells nobody.
  const watch = setInterval(() => {
    if (npmAbove() === startedBy) return;
    clearInterval(watch);
    child.kill('SIGTERM');
  }, 500);
  child.on('exit', (code, signal) => process.exit(code ?? 128 + (signal ? constants.signals[signal] : 1)));
}

/** The processes through which npm waits for this one: another text as soon as one of them has gone. */
function npmAbove() {
  const { ppid, env } = process;
  return env.npm_lifecycle_event && `${ppid} ${parentOfShell(ppid)}`;
}

/**
 * Undefined where no shell stands in between, or where the system doesn't tell.
 * @param {number} pid
 */
function parentOfShell(pid) {
  try {
    const [, option] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
    if (option !== '-c') return undefined;
    return /^PPid:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1];
  } catch {
    return undefined;
  }
}

/** @param {string} text */
function say(text) {
  console.log(`[Orvanta] ${text}`);
}

/**
 * @param {string} text
 * @returns {never}
 */
function fail(text) {
  console.error(`[Orvanta] ${text}`);
  process.exit(1);
}
