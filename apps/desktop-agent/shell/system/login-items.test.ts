import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { createMacLoginItem } from './mac-login-item.ts';
import type { runProgram } from './run-program.ts';
import { createWindowsLoginItem } from './windows-login-item.ts';

const COMMAND = ['C:\\Program Files\\Orvanta\\Orvanta.exe', 'C:\\Program Files\\Orvanta\\R&D'];
const end = (exitCode: number, output = '') => ({ exitCode, output, complaint: exitCode ? 'ERROR' : '' });

test('on Windows it is a value of the registry, which the list of startup apps can switch off', async () => {
  const values = new Map<string, string>();
  const registry: typeof runProgram = async (_program, [action, key, , name, ...more]) => {
    const place = `${key}\\${name}`;
    if (action === 'add') values.set(place, `    ${name}    REG_SZ    ${more[3]}\r\n`);
    const value = values.get(place);
    if (action === 'delete') values.delete(place);
    return value === undefined ? end(1) : end(0, value);
  };
  const item = createWindowsLoginItem('Orvanta', COMMAND, registry);
  expect(await item.read()).toMatchObject({ value: { registered: false, enabled: false } });
  expect(await item.set(false)).toEqual({ ok: true });
  expect(await item.set(true)).toEqual({ ok: true });
  expect([...values.values()]).toEqual([expect.stringContaining(`REG_SZ    "${COMMAND.join('" "')}"`)]);
  expect(await item.read()).toMatchObject({ value: { registered: true, enabled: true } });

  const note = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\StartupApproved\\Run\\Orvanta';
  values.set(note, '    Orvanta    REG_BINARY    0300000058A1F0B2C9D7DA01\r\n');
  expect(await item.read()).toMatchObject({ value: { registered: true, enabled: false } });
  expect(await item.set(true)).toEqual({ ok: true });
  expect(await item.read()).toMatchObject({ value: { enabled: true } });

  const broken = createWindowsLoginItem('Orvanta', COMMAND, async () => end(5));
  expect(await broken.read()).toMatchObject({ ok: false });
  expect(await broken.set(true)).toMatchObject({ ok: false });
});

test('on macOS it is a launch agent, which the system settings can switch off', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvan-agents-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  let disabled = '';
  const launchctl: typeof runProgram = async () => end(0, `disabled services = {\n${disabled}}`);
  const item = createMacLoginItem('Orvanta', COMMAND, join(folder, 'LaunchAgents'), launchctl);
  expect(await item.read()).toMatchObject({ value: { registered: false, enabled: false } });
  expect(await item.set(true)).toEqual({ ok: true });
  expect(await item.read()).toMatchObject({ value: { registered: true, enabled: true } });
  const [file = ''] = await readdir(join(folder, 'LaunchAgents'));
  const agent = await readFile(join(folder, 'LaunchAgents', file), 'utf8');
  expect(agent).toContain('<string>C:\\Program Files\\Orvanta\\R&amp;D</string>');

  disabled = `\t"${file.replace('.plist', '')}" => disabled\n`;
  expect(await item.read()).toMatchObject({ value: { enabled: false, needsApproval: true } });
  expect(await item.set(false)).toEqual({ ok: true });
  expect(await item.read()).toMatchObject({ value: { registered: false, needsApproval: false } });
});
