import { execFile, spawn, spawnSync } from 'node:child_process';
import { chown, mkdir, mkdtempDisposable } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

import { startTestSite } from '../../apps/desktop-agent/shell/testing/test-site.ts';
import { sharedPackage } from '../../scripts/package/testing/shared-package.ts';

const run = promisify(execFile);
const has = (program: string) => spawnSync(program, ['--version']).status === 0;

/** Whoever tests as root starts it as somebody else, as far as this machine lets others have the engine's sandbox. */
const SOMEBODY = 12_345;
const asSomebody = ['setpriv', `--reuid=${SOMEBODY}`, `--regid=${SOMEBODY}`, '--clear-groups'];
const isRoot = process.getuid?.() === 0;
const changesUser =
  isRoot && spawnSync('setpriv', [...asSomebody.slice(1), 'unshare', '--user', 'true']).status === 0;

test.runIf(['dpkg-deb', 'xdg-open'].every(has))(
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
      await run('chmod', ['711', place.path]);
      await chown(home, SOMEBODY, SOMEBODY);
    }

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
    const first = spawn(program, [...args, 'orvanta://home'], { cwd: home, env, detached: true });
    let output = '';
    for (const stream of [first.stdout, first.stderr])
      stream.setEncoding('utf8').on('data', (text: string) => {
        output += text;
      });
    try {
      await expect.poll(() => output).toContain('Orvanta is open.');
      const { stdout: processes } = await run('ps', ['-A', '-o', 'pgid=,args=']);
      const engine = processes.split('\n').filter((line) => line.trim().startsWith(`${first.pid} `));
      expect(engine.some((line) => line.includes('--type=renderer'))).toBe(true);
      if (changesUser || !isRoot) expect(engine.join('\n')).not.toContain('--no-sandbox');

      await run(program, [...args, `${site.origin}/handed-over`], { cwd: home, env });
      await expect.poll(() => site.requests.map(({ url }) => url)).toContain('/handed-over');
    } finally {
      process.kill(-(first.pid ?? 0), 'SIGKILL');
    }
  },
);
