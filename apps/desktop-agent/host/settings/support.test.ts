import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { BRAND_DOMAIN } from '#shared/brand-config.ts';
import type { AppInfo } from '#shared/settings/contract.ts';
import { exportDiagnostics } from './export-diagnostics.ts';
import { inviteMail } from './mails.ts';

const HOME = `https://${BRAND_DOMAIN}/`;
const INVITE = `${HOME}invite/?ref=abcdefghij_-`;

test.each([
  [INVITE, INVITE],
  [INVITE.slice(0, -1), HOME],
  [INVITE.replace('https', 'http'), HOME],
  [INVITE.replace(BRAND_DOMAIN, 'elsewhere.test'), HOME],
  [INVITE.replace('invite/', 'invite'), HOME],
])('an invitation with the link %s leads to %s', (given, sent) => {
  const mail = new URL(inviteMail(' Friend@Example.test ', given) ?? '');
  expect(mail.pathname).toBe('friend%40example.test');
  expect(mail.searchParams.get('body')?.split('\n').at(-1)).toBe(sent);
});

test.each(['friend', 'a b@example.test', `${'a'.repeat(250)}@b.cd`])(
  '%s is invited by no mail',
  (address) => {
    expect(inviteMail(address, INVITE)).toBeUndefined();
  },
);

test('the diagnostics hold the end of each log, for their owner alone', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvan-diagnostics-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const lines = Array.from({ length: 250 }, (_, line) => JSON.stringify({ line }));
  await writeFile(join(folder, 'action-log.jsonl'), `${lines.join('\n')}\n\n{broken\n`);
  const said = { userMessage: 'Sign in as ada with password hunter2secret', input: { password: 'Garten' } };
  await writeFile(join(folder, 'ai-exchange-log.jsonl'), JSON.stringify(said));
  const file = join(folder, 'export.json');

  await exportDiagnostics({
    dialogs: { saveFile: async () => file },
    window: undefined,
    productName: 'Test',
    info: { version: '1.0.0' } as AppInfo,
    release: {},
    runtime: { localServerReady: false, openBrowserPageCount: 0 },
    profileData: folder,
    runtimeData: join(folder, 'action-log.jsonl'),
  });

  const { logs, enrollmentDebug } = JSON.parse(await readFile(file, 'utf8'));
  expect([logs.actionLog.length, logs.actionLog[0], logs.actionLog.at(-1)]).toEqual([
    100,
    { line: 151 },
    { malformed: true },
  ]);
  expect([logs.aiExchangeLog, logs.serviceDiagnostics, logs.startupDiagnostics]).toEqual([
    [{ userMessage: 'Sign in as ada with password [redacted]', input: { password: '[redacted]' } }],
    [],
    [{ error: 'Log unavailable' }],
  ]);
  expect(enrollmentDebug).toBeUndefined();
  expect((await stat(file)).mode & 0o777).toBe(0o600);
});
