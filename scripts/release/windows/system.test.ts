/*
 * Tries out the Windows system with small shell scripts in the place of the installer and of
 * PowerShell. Each script writes its arguments into the test's temporary folder, and the test
 * reads them back to see what was really passed. That folder stands first on PATH, so a script
 * named powershell.exe is found before any real one.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { windowsSystem } from './system.ts';

let folder: string;
const { PATH } = process.env;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'windows-system-'));
  process.env.PATH = `${folder}${delimiter}${PATH}`;
});
afterEach(async () => {
  process.env.PATH = PATH;
  await rm(folder, { recursive: true });
});

/** A program that notes its arguments, each on a line. */
async function makeProgram(name: string, end: string): Promise<string> {
  const program = join(folder, name);
  // The shell's printf repeats its format for each argument, so one with a space in it still takes
  // a single line.
  await writeFile(program, `#!/bin/sh\nprintf '%s\\n' "$@" > '${folder}/arguments'\n${end}\n`);
  await chmod(program, 0o755);
  return program;
}
const readArguments = () => readFile(join(folder, 'arguments'), 'utf8');

test('a silent installation names its folder as Windows does, and must succeed', async () => {
  const build = await windowsSystem.install(
    await makeProgram('good.exe', 'exit 0'),
    'C:/Release Tools/installed',
  );
  expect(await readArguments()).toBe('/S\n/D=C:\\Release Tools\\installed\n');
  expect(build.program).toMatch(/Orvanta\.exe$/);

  const bad = windowsSystem.install(await makeProgram('bad.exe', 'exit 2'), 'C:/installed');
  await expect(bad).rejects.toThrow('Silent installation must succeed');
  // A program that can't be started has no exit status: spawn emits an error, and the installation
  // rejects with it unchanged.
  await expect(windowsSystem.install(join(folder, 'missing.exe'), 'C:/installed')).rejects.toThrow('ENOENT');
});

test('the system tells the session of a process and whether a build is signed', async () => {
  await makeProgram('powershell.exe', 'echo 2');
  expect(await windowsSystem.sessionOf(41)).toBe(2);
  expect(await readArguments()).toBe('-NoProfile\n-Command\n(Get-Process -Id 41).SessionId\n');
  // The script still prints 2, which isn't Valid, so the check rejects, but only after the path
  // has been noted.
  await expect(windowsSystem.verifySignature(windowsSystem.installed("C:/it's"))).rejects.toThrow(
    'not valid',
  );
  expect(await readArguments()).toContain("-LiteralPath 'C:/it''s/");
});
