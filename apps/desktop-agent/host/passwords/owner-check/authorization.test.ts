import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import {
  type AuthorizationDiagnostic,
  authorizationDiagnostic,
  createPasswordAuthorization,
  type OwnerRequest,
  type RunHelper,
} from './authorization.ts';

const helperPath = '/helper';
const says = (text: string) => vi.fn<RunHelper>((_program, _args, _limits, ended) => ended(null, text, ''));

test.each<[OwnerRequest | undefined, string | undefined]>([
  [undefined, 'access your saved passwords'],
  [{ kind: 'fill', origin: 'https://a.test:8443' }, 'fill your saved password on a.test:8443'],
  [{ kind: 'login', origin: 'https://a.test' }, 'sign in to a.test with your saved password'],
  [{ kind: 'autofill', origin: 'https://a.test' }, 'fill saved payment or identity details on a.test'],
  [{ kind: 'fill', origin: 'http://a.test' }, undefined],
  [{ kind: 'fill', origin: 'https://a.test/' }, undefined],
])('%j asks to %s', async (request, reason) => {
  const run = says('authorized\n');
  const authorize = createPasswordAuthorization({ helperPath, platform: 'darwin', run });
  expect(await authorize(request)).toBe(reason !== undefined);
  expect(run.mock.calls.map(([, args]) => args)).toEqual(reason ? [['--reason', reason]] : []);
});

test.each<[NodeJS.Platform, Parameters<typeof authorizationDiagnostic>[1], string, AuthorizationDiagnostic]>([
  ['darwin', null, 'authorized\n', { outcome: 'authorized' }],
  ['darwin', null, 'Authorized', { outcome: 'unexpected_output' }],
  ['darwin', null, 'authorized not', { outcome: 'unexpected_output' }],
  ['darwin', { code: 1 }, 'authorized', { outcome: 'helper_unavailable' }],
  ['darwin', { killed: true }, '', { outcome: 'timed_out' }],
  ['darwin', { signal: 'SIGKILL' }, '', { outcome: 'timed_out' }],
  ['win32', { code: 'ENOENT' }, '', { outcome: 'helper_unavailable' }],
  ['win32', { code: 3 }, '', { outcome: 'native_exit', code: 3, osCode: 1326 }],
])('on %s an end with %j and "%s" is told as %j', (platform, error, stdout, diagnostic) => {
  const stderr = 'orvan_password_authorization:logon:1326\n';
  expect(authorizationDiagnostic(platform, error, stdout, stderr)).toEqual(diagnostic);
});

test('asks one question at a time, and for each anew', async () => {
  const ends: (() => void)[] = [];
  const run: RunHelper = (_program, _args, _limits, ended) =>
    void ends.push(() => ended(null, 'authorized', ''));
  const onDiagnostic = vi.fn();
  const authorize = createPasswordAuthorization({ helperPath, platform: 'darwin', run, onDiagnostic });
  const first = authorize();
  expect(await authorize()).toBe(false);
  expect(onDiagnostic.mock.calls).toEqual([[{ outcome: 'already_pending' }]]);
  ends.shift()?.();
  expect(await first).toBe(true);
  const next = authorize();
  ends.shift()?.();
  expect(await next).toBe(true);
});

test('on Windows the question belongs to a window', async () => {
  const run = says('authorized');
  const ask = (getWindowHandle?: () => Uint8Array | undefined) =>
    createPasswordAuthorization({
      helperPath,
      platform: 'win32',
      run,
      ...(getWindowHandle && { getWindowHandle }),
    })();
  expect(await ask(() => Uint8Array.of(0x0a, 0x0b, 0, 0))).toBe(true);
  expect(run.mock.lastCall?.[1]).toEqual(['b0a', '--reason', 'access your saved passwords']);
  expect(await ask()).toBe(false);
  expect(await ask(() => new Uint8Array(8))).toBe(false);
  expect(await ask(() => Uint8Array.of(1, 2))).toBe(false);
  expect(run).toHaveBeenCalledTimes(1);
});

test.skipIf(process.platform === 'win32')('a real helper program answers', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-helper-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const helper = join(folder, 'helper');
  const ask = createPasswordAuthorization({ helperPath: helper, platform: 'darwin' });
  expect(await ask()).toBe(false);
  writeFileSync(helper, '#!/bin/sh\n[ "$1" = --reason ] && echo authorized\n');
  chmodSync(helper, 0o755);
  expect(await ask()).toBe(true);
  writeFileSync(helper, '#!/bin/sh\necho authorized; exit 1\n');
  expect(await ask()).toBe(false);
});
