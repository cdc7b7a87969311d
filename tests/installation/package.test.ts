/*
 * Tries the built Debian package the way a machine would use it: loading what its code imports,
 * asking for its version, updating it while it runs, and starting it through the desktop's link
 * tool. The tests take the package from sharedPackage, which is called once beforehand so that the
 * slow build has a time limit of its own. Installing and unpacking happen in temporary folders
 * that serve as the system's root and are removed when the test ends. Tests whose tools or rights
 * this machine doesn't have are skipped.
 */
import { execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import {
  chown,
  copyFile,
  glob,
  mkdir,
  mkdtempDisposable,
  readdir,
  readFile,
  rm,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeAll, expect, test } from 'vitest';

import { startTestSite } from '../../apps/desktop-agent/shell/testing/test-site.ts';
import { sharedPackage } from '../../scripts/package/testing/shared-package.ts';

const run = promisify(execFile);
/**
 * A program that isn't installed gives a status of null instead of throwing, so the answer is
 * simply false.
 */
const has = (program: string) => spawnSync(program, ['--version']).status === 0;

/** Whoever tests as root starts it as somebody else, as far as this machine lets others have the engine's sandbox. */
const SOMEBODY = 12_345;
/**
 * A prefix: the command to be run as the other user is appended to it.
 */
const asSomebody = ['setpriv', `--reuid=${SOMEBODY}`, `--regid=${SOMEBODY}`, '--clear-groups'];
const isRoot = process.getuid?.() === 0;
/**
 * Tries out whether that user may make namespaces of its own, which the sandbox needs. The first
 * item is cut off because spawnSync takes the program separately.
 */
const changesUser =
  isRoot &&
  spawnSync('setpriv', [...asSomebody.slice(1), 'unshare', '--map-root-user', '--pid', '--fork', 'true'])
    .status === 0;

const canPackage = has('dpkg-deb');
// Building it is the slow part, and takes as long as the machine is busy.
beforeAll(async () => {
  if (canPackage) await sharedPackage();
}, 600_000);

test.runIf(canPackage)('a package holds everything that its code imports', async () => {
  const { tree } = await sharedPackage();
  const cwd = join(tree, 'resources/app');
  const imported = new Set<string>();
  for await (const file of glob('dist/node/*.js', { cwd })) {
    const code = await readFile(join(cwd, file), 'utf8');
    // Finds imports on one line, the last line of longer ones, and import() with a plain string. A
    // name has to begin with a letter, digit, underscore or @, so "playwright-core" and "node:fs"
    // are taken and "./part.js" is not.
    for (const [, name = ''] of code.matchAll(
      /(?:^import .*|^\} from |(?<!\.)\bimport\()"(@?\w[\w./:-]*)"/gm,
    ))
      imported.add(name);
  }
  // Without this, a pattern that finds nothing would leave an empty list, and loading it would
  // succeed.
  expect([...imported]).toContain('playwright-core');
  // Run by the package's own node from within its app folder, so the names resolve there. One
  // failed import ends the process with an error, and the explicit exit ends it even if a module
  // would keep it alive.
  const load = `for (const name of ${JSON.stringify([...imported])}) await import(name); process.exit()`;
  await run(join(tree, 'node'), ['--input-type=module', '--eval', load], { cwd });
});

test.runIf(canPackage)('who asks for the version gets it, and no window', async () => {
  const { tree } = await sharedPackage();
  const { stdout } = await run(join(tree, 'orvanta'), ['--version']);
  expect(stdout).toMatch(/^Orvanta \d+\.\d+\.\d+\n$/);
});

test.runIf(canPackage && isRoot)(
  'updates leave the parts that a running Orvanta may yet load, and the one after its end takes them away',
  async () => {
    await using place = await mkdtempDisposable(join(tmpdir(), 'updated-'));
    const system = join(place.path, 'system');
    const parts = 'opt/orvanta/resources/app/dist/node';
    const { deb } = await sharedPackage();
    // The least that dpkg needs for a database in an empty root.
    await mkdir(join(system, 'var/lib/dpkg/updates'), { recursive: true });
    await mkdir(join(system, 'var/lib/dpkg/info'));
    await writeFile(join(system, 'var/lib/dpkg/status'), '');
    // The root has no shell to run the package's scripts in, so they run outside it, and nothing
    // that the package depends on is installed there.
    const dpkg = (...args: string[]) =>
      run('dpkg', [`--root=${system}`, '--force-script-chrootless', '--force-depends', ...args]);
    // Combines the real package's control files, its scripts included, with two tiny files. What
    // is tested is thus how the real scripts treat parts from earlier installs, and each install
    // returns the parts then present.
    const install = async (name: string) => {
      const content = join(place.path, name);
      await mkdir(join(content, parts), { recursive: true });
      await run('dpkg-deb', ['--control', deb, join(content, 'DEBIAN')]);
      await writeFile(join(content, parts, 'main.js'), name);
      await writeFile(join(content, parts, `part.${name}.js`), name);
      await run('dpkg-deb', ['--build', content, `${content}.deb`]);
      await dpkg('--install', `${content}.deb`);
      return (await readdir(join(system, parts))).toSorted();
    };

    expect(await install('one')).toEqual(['main.js', 'part.one.js']);
    expect(await install('two')).toEqual(['main.js', 'part.one.js', 'part.two.js']);
    // A copy of sleep at the path of the package's node makes a process that passes for a running
    // Orvanta.
    const node = join(system, 'opt/orvanta/node');
    await copyFile('/bin/sleep', node);
    const running = spawn(node, ['1000']);
    await once(running, 'spawn');
    // While it runs, nothing is taken away, not even the part from two installs ago.
    expect(await install('three')).toEqual(['main.js', 'part.one.js', 'part.three.js', 'part.two.js']);
    running.kill();
    // The process must be gone before the next install, which then removes parts one and two but
    // keeps three, the one just before it.
    await once(running, 'exit');
    expect(await install('four')).toEqual(['main.js', 'part.four.js', 'part.three.js']);
    // The test put this file there itself, so dpkg doesn't know it and would leave it and its
    // folder behind.
    await rm(node);
    await dpkg('--remove', 'orvanta');
    // part.three.js doesn't belong to the fourth package, so the folder can only go if the
    // package's scripts clear it too.
    expect(existsSync(join(system, 'opt'))).toBe(false);
  },
);

test.runIf(canPackage && has('xdg-open'))(
  'an installed package starts for an ordinary user, and opens the links that the desktop hands to it',
  async () => {
    await using site = await startTestSite();
    await using place = await mkdtempDisposable(join(tmpdir(), 'installed-'));
    const system = join(place.path, 'system');
    const home = join(place.path, 'home');
    const { deb } = await sharedPackage();
    await run('dpkg-deb', ['--extract', deb, system]);
    await mkdir(home);
    if (changesUser) {
      // The temporary folder is open to its owner alone. The other user needs to pass through it,
      // though not to list it, and must own the home folder to write there.
      await run('chmod', ['711', place.path]);
      await chown(home, SOMEBODY, SOMEBODY);
    }

    // Replaces the whole environment. The unpacked package comes first in the search for programs,
    // and its desktop entries are found in its own share folder.
    const env = {
      PATH: `${join(system, 'usr/bin')}:/usr/bin:/bin`,
      XDG_DATA_DIRS: join(system, 'usr/share'),
      HOME: home,
      TMPDIR: home,
      // The desktop's tool hands links to no program without a display.
      DISPLAY: ':none',
      ORVAN_HEADLESS: '1',
    };
    const [program = '', ...args] = [...(changesUser ? asSomebody : []), 'xdg-open'];
    // Detached, it leads a process group of its own, so its pid identifies everything that it
    // starts.
    const first = spawn(program, [...args, 'orvanta://home'], { cwd: home, env, detached: true });
    const ended = once(first, 'exit');
    let output = '';
    for (const stream of [first.stdout, first.stderr])
      stream.setEncoding('utf8').on('data', (text: string) => {
        output += text;
      });
    // Lists that group: a line such as '  70  71 node main.js' becomes pid 71 with the command
    // 'node main.js' if the group is 70. Trimming is needed because ps pads its columns.
    const processes = async () => {
      const { stdout } = await run('ps', ['-A', '-o', 'pgid=,pid=,args=']);
      const lines = stdout.split('\n').map((line) => line.trim().split(/\s+/));
      return lines
        .filter(([group]) => group === String(first.pid))
        .map(([, pid, ...command]) => ({ pid: Number(pid), command: command.join(' ') }));
    };
    try {
      await expect.poll(() => output).toContain('Orvanta is open.');
      const commands = (await processes()).map(({ command }) => command).join('\n');
      expect(commands).toContain('--type=renderer');
      // Only root that can't change its user may run the engine without a sandbox.
      if (changesUser || !isRoot) expect(commands).not.toContain('--no-sandbox');

      // A second call has to reach the Orvanta that is already open. The site's list of requests
      // shows that the link was really visited.
      await run(program, [...args, `${site.origin}/handed-over`], { cwd: home, env });
      await expect.poll(() => site.requests.map(({ url }) => url)).toContain('/handed-over');

      // The main process is the one that runs from the unpacked folder and still has the first
      // link at its end. The engine's processes have other arguments.
      const host = (await processes()).find(
        ({ command }) => command.startsWith(join(system, 'opt')) && command.endsWith('orvanta://home'),
      );
      process.kill(host?.pid ?? 0, 'SIGTERM');
      // Exit code 0 and no signal: it ended in an orderly way on request.
      expect(await ended).toEqual([0, null]);
    } finally {
      // The negative pid addresses the whole group, so a failed test leaves no engine running.
      if (first.exitCode === null) process.kill(-(first.pid ?? 0), 'SIGKILL');
    }
  },
);
