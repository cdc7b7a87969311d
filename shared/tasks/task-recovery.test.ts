import { expect, test } from 'vitest';

import {
  createAuthorizationRecovery,
  recoveryForHistory,
  taskRecoveryForExecution,
  validateTaskRecovery,
} from './task-recovery.ts';

const reconnect = createAuthorizationRecovery({
  state: 'reconnect',
  service: 'Gmail',
  url: 'https://accounts.example.com/sign-in',
  external: true,
  requiredPermissions: ['mail.read'],
});
const { continuation, ...unfinished } = reconnect;

test.each([
  ['the address of a service', reconnect, true],
  ['a member too many', { ...reconnect, token: 'secret' }, false],
  ['a member missing', unfinished, false],
  ['an address to begin anew with', { ...reconnect, state: 'restart' }, false],
  ['a blank permission', { ...reconnect, requiredPermissions: [' '] }, false],
])('a recovery with %s is valid: %#', (_, recovery, expected) => {
  expect(validateTaskRecovery(recovery)).toBe(expected);
});

test.each([
  ['http://localhost:3000/a', true],
  ['http://127.0.0.1/', true],
  ['http://[::1]:80/', true],
  ['http://example.com/', false],
  ['https://ada@example.com/', false],
  ['example.com', false],
])('signing in at %s is possible: %s', (url, expected) => {
  const authorization = { mode: 'browser', url };
  expect(validateTaskRecovery({ ...reconnect, authorization })).toBe(expected);
});

test('whoever begins anew gets no address', () => {
  const recovery = createAuthorizationRecovery({
    state: 'restart',
    service: 'Gmail',
    url: 'https://a.example',
  });
  expect(recovery.authorization).toBe(null);
  expect(() => createAuthorizationRecovery({ state: 'required', service: ' ' })).toThrow(TypeError);
});

test('an execution says itself how it goes on, and the task what with', () => {
  const recovery = taskRecoveryForExecution({ recovery: reconnect }, 'Read my mail');
  expect(recovery).toEqual({ ...reconnect, continuation: { kind: 'resume_task', command: 'Read my mail' } });
  const broken = { recovery: { ...reconnect, service: '' }, reason: 'oauth_restart_required' };
  expect(taskRecoveryForExecution(broken)).toBe(null);
});

test('older executions are understood', () => {
  const older = { recovery: null, reason: 'oauth_restart_required', url: 'https://example.com' };
  expect(taskRecoveryForExecution(older)).toMatchObject({
    state: 'restart',
    service: 'the connected account',
    authorization: null,
  });
  const login = {
    needsLogin: true,
    provider: 'Jira',
    url: 'https://example.com/',
    executableCommand: 'Go on',
  };
  expect(taskRecoveryForExecution(login, 'Other')).toMatchObject({
    state: 'required',
    service: 'Jira',
    authorization: { mode: 'browser', url: 'https://example.com/' },
    continuation: { command: 'Go on' },
  });
  expect(taskRecoveryForExecution({ ...login, url: 'http://example.com' })).toBe(null);
  expect(taskRecoveryForExecution({ ok: true })).toBe(null);
});

test('a saved task holds no address to sign in at', () => {
  expect(recoveryForHistory(reconnect)).toEqual({ ...reconnect, state: 'restart', authorization: null });
  expect(recoveryForHistory({ ...reconnect, kind: 'other' })).toBe(null);
});
