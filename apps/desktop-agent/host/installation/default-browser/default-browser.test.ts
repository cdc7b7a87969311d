import { existsSync } from 'node:fs';
import { appendFile, chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { runProgram } from '#shell/system/run-program.ts';
import {
  createDefaultBrowserController,
  type DefaultBrowserParts,
  type MacAnswer,
  type WebProtocol,
} from './default-browser.ts';
import { createLinuxDefaultBrowser } from './linux-default-browser.ts';
import { createMacDefaultBrowserRequest } from './mac-default-browser.ts';
import {
  isWindowsProtocolDefault,
  type RunTool,
  readWindowsRegistryValue,
  windowsRegisteredApplicationScope,
} from './windows-default-browser.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-of-jörg-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

function open(parts: Partial<DefaultBrowserParts>) {
  return createDefaultBrowserController({
    platform: 'linux',
    packaged: true,
    brandName: 'Orvanta',
    openSystemSettings: async () => true,
    isMacProtocolDefault: async () => false,
    requestMacDefault: async () => 'unavailable',
    isWindowsProtocolDefault: async () => false,
    registerWindowsProtocol: async () => true,
    getWindowsRegistrationScope: async () => '',
    ...parts,
  });
}

test('tells what can be told of each system', async () => {
  const onlyHttp = async (protocol: WebProtocol) => protocol === 'http';
  const cases: [Partial<DefaultBrowserParts>, boolean, boolean | null, string][] = [
    [{ platform: 'freebsd' }, false, false, 'Default browser setup is not supported on this system.'],
    [
      { platform: 'darwin', packaged: false },
      false,
      false,
      'Install Orvanta to make it your default browser.',
    ],
    [
      { platform: 'darwin', isMacProtocolDefault: async () => true },
      true,
      true,
      'Web links open in Orvanta.',
    ],
    [
      { platform: 'win32', isWindowsProtocolDefault: onlyHttp },
      true,
      false,
      'Web links currently open in another browser.',
    ],
    [
      {
        platform: 'win32',
        isWindowsProtocolDefault: async (protocol) => (protocol === 'http' ? true : null),
      },
      true,
      null,
      'Could not verify your default browser. We’ll check again.',
    ],
    [
      { platform: 'win32', isWindowsProtocolDefault: () => Promise.reject(new Error('No registry.')) },
      true,
      null,
      'Could not verify your default browser. We’ll check again.',
    ],
    [
      { platform: 'win32', packaged: false },
      true,
      false,
      'Complete setup in your system default-app settings.',
    ],
  ];
  for (const [parts, available, isDefault, message] of cases)
    expect(await open(parts).status()).toEqual({ ok: true, available, isDefault, message });
});

test('Windows leaves the choice to the person, on the application’s own page where it is registered', async () => {
  const opened: string[] = [];
  const windows = open({
    platform: 'win32',
    applicationName: 'Orvanta Béta',
    getWindowsRegistrationScope: (name) =>
      windowsRegisteredApplicationScope(name, async (key) => (key.startsWith('HKLM') ? 'there' : '')),
    openSystemSettings: async (address) => opened.push(address) > 0,
  });
  expect(await windows.makeDefault()).toMatchObject({
    ok: true,
    pending: true,
    registrationAccepted: true,
    message:
      'In system settings, go to Default apps and choose Orvanta. This status will update automatically.',
  });
  expect(opened).toEqual(['ms-settings:defaultapps?registeredAppMachine=Orvanta%20B%C3%A9ta']);

  const closed = open({ platform: 'win32', openSystemSettings: () => Promise.reject(new Error('No.')) });
  expect(await closed.makeDefault()).toMatchObject({
    ok: false,
    pending: false,
    settingsUrl: 'ms-settings:defaultapps',
    message: 'Could not open system settings. Try again, or open Default apps and choose Orvanta.',
  });
});

test.skipIf(process.platform === 'win32')('macOS is asked once, through the program for it', async () => {
  const helperPath = join(folder, 'helper');
  const applicationPath = join(folder, 'Orvanta.app');
  const log = join(folder, 'log');
  const request = createMacDefaultBrowserRequest({ helperPath, applicationPath });
  expect(await request()).toBe('unavailable');

  const write = (lines: string) => writeFile(helperPath, `#!/bin/sh\n${lines}\n`, { mode: 0o755 });
  await write(`echo "$1" >> '${log}'\necho notChanged`);
  await chmod(helperPath, 0o755);
  const mac = open({ platform: 'darwin', requestMacDefault: request });
  const answers = await Promise.all([mac.makeDefault(), mac.makeDefault()]);
  for (const answer of answers)
    expect(answer).toMatchObject({ ok: false, message: 'Your default browser wasn’t changed.' });
  expect(await readFile(log, 'utf8')).toBe(`${applicationPath}\n`);

  for (const [lines, answer] of [
    ['echo completed', 'completed'],
    ['echo completed; exit 1', 'unavailable'],
    ['echo perhaps', 'unavailable'],
    ['yes', 'unavailable'],
  ] satisfies [string, MacAnswer][]) {
    await write(lines);
    expect(await request()).toBe(answer);
  }
  const older = open({ platform: 'darwin', osRelease: '21.6.0' });
  expect((await older.makeDefault()).message).toBe('Couldn’t change it. Choose Orvanta in General settings.');
});

test('a registry value is told from one that is missing and one that cannot be read', async () => {
  const found = (line: string) => `\r\nHKEY_CURRENT_USER\\Software\\X\r\n    ${line}\r\n\r\n`;
  const cases: [tool: [number | null, string], probe: string | null, value: string | null][] = [
    [[0, found('ProgId    REG_SZ    OrvantaHTML')], null, 'OrvantaHTML'],
    // The unnamed value's label is in the system's language, and may have several words.
    [
      [0, found('(par défaut)    REG_EXPAND_SZ    "C:\\Orvanta\\orvanta.exe" "%1"')],
      null,
      '"C:\\Orvanta\\orvanta.exe" "%1"',
    ],
    [[0, found('ProgId    REG_SZ    ')], null, ''],
    [[0, found('ProgId    REG_DWORD    0x1')], null, null],
    [[1, ''], '\uFEFF{"status":"missing","value":""}', ''],
    [[1, ''], '{"status":"unknown","value":""}', null],
    [[1, ''], null, null],
    [[null, ''], '{"status":"missing","value":""}', null],
    // The tool's code page is not the one we read.
    [
      [0, found('ProgId    REG_SZ    C:\\Users\\Ren\uFFFD\\orvanta.exe')],
      '{"status":"found","value":"C:\\\\Users\\\\René\\\\orvanta.exe"}',
      'C:\\Users\\René\\orvanta.exe',
    ],
  ];
  for (const [[exitCode, output], probe, value] of cases) {
    const run: RunTool = async (program) =>
      program === 'reg.exe'
        ? { exitCode, output }
        : { exitCode: probe === null ? 1 : 0, output: probe ?? '' };
    expect(await readWindowsRegistryValue('HKCU\\Software\\X', 'ProgId', run)).toBe(value);
  }
});

test('Windows opens links in the program whose command stands in the registry', async () => {
  const executablePath = 'C:\\Program Files\\Orvanta\\Orvanta.exe';
  const cases: [program: string | null, command: string | null, isDefault: boolean | null][] = [
    ['OrvantaHTML', '"c:\\program files\\orvanta\\orvanta.EXE" "%1"', true],
    ['OrvantaHTML', 'C:\\Program Files\\Orvanta\\Orvanta.exe --open %1', true],
    ['OtherHTML', '"C:\\Other\\other.exe" "C:\\Program Files\\Orvanta\\Orvanta.exe"', false],
    ['OrvantaHTML', '', false],
    ['', null, false],
    [null, null, null],
    ['OrvantaHTML', null, null],
  ];
  for (const [program, command, isDefault] of cases) {
    const readRegistryValue = async (key: string) => (key.endsWith('\\UserChoice') ? program : command);
    expect(await isWindowsProtocolDefault({ protocol: 'http', readRegistryValue, executablePath })).toBe(
      isDefault,
    );
  }
});

/** A person on a desktop that has no openers of its own. */
function plainDesktop(): NodeJS.ProcessEnv {
  const { BROWSER: _, ...inherited } = process.env;
  return {
    ...inherited,
    HOME: folder,
    XDG_CONFIG_HOME: join(folder, 'config'),
    XDG_DATA_HOME: join(folder, 'data'),
    XDG_DATA_DIRS: join(folder, 'shared'),
    XDG_CURRENT_DESKTOP: 'X-Generic',
    DISPLAY: ':none',
  };
}

test.runIf(existsSync('/usr/bin/xdg-settings'))(
  'the desktop’s own tool and this agree on the default',
  async () => {
    const env = plainDesktop();
    const applications = join(folder, 'shared/applications');
    await mkdir(applications, { recursive: true });
    await writeFile(
      join(applications, 'other.desktop'),
      '[Desktop Entry]\nType=Application\nName=Other\nExec=true %U\nMimeType=text/html;x-scheme-handler/http;x-scheme-handler/https;\n',
    );
    const settings = (...args: string[]) => runProgram('xdg-settings', args, { env });

    const linux = createLinuxDefaultBrowser({ applicationName: 'Orvanta Dev', iconFile: '/icon.png', env });
    const browser = open({ linux, packaged: false });
    expect(await browser.status()).toMatchObject({
      available: true,
      isDefault: false,
      message: 'Web links are not set to open in Orvanta.',
    });
    expect(await browser.makeDefault()).toMatchObject({ ok: true, isDefault: true });
    expect((await settings('check', 'default-web-browser', 'orvanta-dev-unpacked.desktop')).output).toBe(
      'yes\n',
    );

    // An earlier version may have written other things into its entry.
    const entry = join(folder, 'data/applications/orvanta-dev-unpacked.desktop');
    await appendFile(entry, 'StartupNotify=true\n');
    expect(await browser.status()).toMatchObject({ isDefault: true });
    // An entry that starts a copy which has been moved opens no links.
    await writeFile(entry, (await readFile(entry, 'utf8')).replace('Exec=env ', 'Exec=env /moved'));
    expect(await browser.status()).toMatchObject({ isDefault: false });
    // That copy may still be somebody's; one that is gone is not.
    await linux.renewDefault();
    expect(await browser.status()).toMatchObject({ isDefault: false });
    await writeFile(entry, (await readFile(entry, 'utf8')).replace(/^TryExec=/m, 'TryExec=/moved'));
    await linux.renewDefault();
    expect(await browser.status()).toMatchObject({ isDefault: true });
    await settings('set', 'default-web-browser', 'other.desktop');
    await writeFile(entry, (await readFile(entry, 'utf8')).replace(/^TryExec=/m, 'TryExec=/moved'));
    await linux.renewDefault();
    expect(await browser.status()).toMatchObject({ isDefault: false });

    // A package that comes later is started by its own entry, which none in the person's folder may hide.
    const hiding = join(folder, 'data/applications/orvanta-dev.desktop');
    await writeFile(hiding, (await readFile(entry, 'utf8')).replace('x-scheme-handler/orvanta;', ''));
    await writeFile(
      join(applications, 'orvanta-dev.desktop'),
      '[Desktop Entry]\nType=Application\nName=Orvanta Dev\nExec=true %U\nMimeType=text/html;\n',
    );
    expect(await browser.makeDefault()).toMatchObject({ ok: true, isDefault: true });
    expect((await settings('check', 'default-web-browser', 'orvanta-dev.desktop')).output).toBe('yes\n');
    expect(existsSync(hiding)).toBe(false);
  },
  120_000,
);

test.runIf(existsSync('/usr/bin/xdg-open'))(
  'the simplest opener of links finds a copy whose folder has a blank',
  async () => {
    const env = plainDesktop();
    const programs = join(folder, "Ann's programs, $5 & 100%");
    const application = join(programs, 'application.cjs');
    await mkdir(programs);
    await writeFile(application, `require('fs').writeFileSync(__dirname + '/opened', process.argv[2])`);
    const { argv } = process;
    onTestFinished(() => {
      process.argv = argv;
    });
    process.argv = [process.execPath, application];

    const linux = createLinuxDefaultBrowser({ applicationName: 'Orvanta', iconFile: '/icon.png', env });
    expect(await open({ linux }).makeDefault()).toMatchObject({ ok: true, isDefault: true });
    for (const link of ['http://one.example/?a=1&b=2', 'orvanta://agents/orvanta.a']) {
      expect(await runProgram('xdg-open', [link], { env })).toMatchObject({ exitCode: 0 });
      expect(await readFile(join(programs, 'opened'), 'utf8')).toBe(link);
    }
  },
  120_000,
);
