import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestShell, type TestShell } from '../testing/test-shell.ts';
import { createLoginItem } from './login-item.ts';
import { readSignal } from './session-signals.ts';

let started: TestShell;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-system-'));
  started = await startTestShell();
  await started.openWindow();
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await started?.[Symbol.asyncDispose]();
  await rm(folder, { recursive: true, force: true });
});

test('a notification tells that it was shown and closed', async () => {
  const shown = await started.shell.notifications.show({ title: 'Done', body: 'The report is ready.' });
  if (!shown.ok) throw new Error(shown.message);
  const told: string[] = [];
  for (const event of ['shown', 'clicked', 'closed', 'failed'] as const)
    shown.value.on(event, () => told.push(event));
  await expect.poll(() => told).toEqual(['shown']);
  await shown.value.close();
  await expect.poll(() => told).toEqual(['shown', 'closed']);
});

test('a machine that somebody uses is not idle', async () => {
  expect(await started.shell.system.isIdle()).toBe(false);
});

test('memory figures name the host, the engine and its pages', async () => {
  const { processes, totalBytes, availableBytes } = await started.shell.system.memory();
  expect(availableBytes).toBeLessThan(totalBytes);
  expect(processes[0]).toMatchObject({ pid: process.pid, kind: 'host' });
  const kinds = processes.filter(({ residentBytes }) => residentBytes > 1e6).map(({ kind }) => kind);
  expect(kinds).toEqual(expect.arrayContaining(['engine', 'page']));
});

test.runIf(process.platform === 'linux')(
  "the person's own programs open things, or it is told why not",
  async () => {
    const { system } = started.shell;
    const tools = join(folder, 'tools');
    const opened = join(folder, 'opened');
    await mkdir(tools);
    await writeFile(
      join(tools, 'xdg-open'),
      `#!/bin/sh\nprintf '%s' "$1" > '${opened}'\ncase "$1" in *unknown*) exit 3;; esac\n`,
    );
    await chmod(join(tools, 'xdg-open'), 0o755);
    vi.stubEnv('PATH', [tools, process.env.PATH].join(delimiter));

    const address = 'https://example.org/?a=$(b)%20c';
    expect(await system.openUrl(address)).toEqual({ ok: true });
    expect(await readFile(opened, 'utf8')).toBe(address);
    expect(await system.openUrl('unknown:thing')).toMatchObject({ ok: false, code: 'failed' });
    expect(await system.openUrl('no address')).toMatchObject({ ok: false });
    expect(await system.openFile(join(folder, 'missing'))).toMatchObject({ ok: false, code: 'failed' });
    vi.stubEnv('PATH', folder);
    expect(await system.openUrl(address)).toMatchObject({ ok: false, code: 'unsupported' });
  },
);

test.runIf(process.platform === 'linux')('the login item is what the desktop would start', async () => {
  const item = createLoginItem('Orvanta Dev', join(folder, 'autostart'));
  const enabled = async () => {
    const state = await item.read();
    return state.ok && state.value.enabled;
  };
  expect(await enabled()).toBe(false);
  expect(await item.set(true)).toEqual({ ok: true });
  expect(await enabled()).toBe(true);
  const path = join(folder, 'autostart', 'orvanta-dev.desktop');
  const entry = await readFile(path, 'utf8');
  expect(entry).toContain(`\nTryExec=${process.execPath}\n`);
  // A folder that is gone by then would keep the desktop from starting it.
  expect(entry).not.toContain('\nPath=');
  await writeFile(path, entry.replaceAll(process.execPath, join(folder, 'removed/node')));
  expect(await enabled()).toBe(true);
  expect(await readFile(path, 'utf8')).toBe(entry);
  await writeFile(path, `${entry}Hidden=true\n`);
  expect(await enabled()).toBe(false);
  await item.set(false);
  expect(await item.read()).toMatchObject({ value: { registered: false } });
});

test('the signals of the login service are understood', () => {
  const lines = [
    '/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (true,)',
    '/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (false,)',
    '/org/freedesktop/login1/session/_32: org.freedesktop.login1.Session.Lock ()',
    'Monitoring signals from all objects owned by org.freedesktop.login1',
  ];
  expect(lines.map(readSignal)).toEqual(['suspended', 'resumed', 'locked', undefined]);
});
