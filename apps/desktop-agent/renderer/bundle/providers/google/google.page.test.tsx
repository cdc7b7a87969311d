import { render } from 'preact';
import { act } from 'preact/test-utils';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { ActionButton } from '../../../contracts/tasks/conversation/conversation.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import { registerFeature } from '../../core/registry.ts';
import { createGoogleAuthorization } from './google-authorization.ts';
import { GoogleConnections } from './google-connections.tsx';
import { createWorkspaceAsk } from './workspace-access.tsx';

const CONSENT = 'https://accounts.google.com/consent';
const openAuthorizationUrl = vi.fn(async () => ({ ok: true }));
const asked: unknown[] = [];
const told: unknown[] = [];
let status: object;
registerFeature('toast', { show: (message) => void told.push(message), dismiss() {}, showLater() {} });
registerFeature('orvanDialog', {
  open({ detail, onConfirm }: { detail: string; onConfirm(answer: object): void }) {
    told.push(detail);
    onConfirm({ confirmed: true });
  },
  close() {},
} as never);

beforeEach(() => {
  vi.useFakeTimers();
  asked.length = 0;
  async function json(path: string, { body }: { body?: unknown } = {}) {
    if (!path.endsWith('/start')) return { ok: true, ...status };
    asked.push(body);
    return { ok: true, authorizationUrl: CONSENT };
  }
  const request = async (...call: Parameters<typeof json>) => ({ ok: true, json: () => json(...call) });
  vi.stubGlobal('OrvanApi', { json, request });
  vi.stubGlobal('orvanBrowser', { openAuthorizationUrl });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  document.body.replaceChildren();
});

const pass = (ms = 0) => act(async () => void (await vi.advanceTimersByTimeAsync(ms)));
const said = () => document.querySelector('[role=status]')?.textContent;

async function click(selector: string): Promise<void> {
  document.querySelector<HTMLElement>(selector)?.click();
  await pass();
}

test('more access is asked for with what was granted before, and a grant in part is told as such', async () => {
  const account = {
    configured: true,
    mode: 'oauth',
    connected: true,
    hasGrant: true,
    email: 'ada@example.com',
  };
  const granted = { ...account, permissions: { calendar_read: true } };
  status = { ...granted, authorization: { status: 'authorizing' } };
  const root = document.body.appendChild(document.createElement('div'));
  await act(() => render(<GoogleConnections />, root));
  await pass();
  expect(said()).toBe('ada@example.com · Calendar');

  await click('#google-workspace-drive');
  await click('.ui-button--primary');
  expect(asked).toEqual([{ permissions: ['calendar_read', 'drive'] }]);
  expect(openAuthorizationUrl).toHaveBeenLastCalledWith(CONSENT);
  expect(said()).toMatch(/^Finish Google sign-in/);

  status = { ...granted, authorization: { status: 'connected' } };
  await pass(2000);
  expect(said()).toMatch(/some requested permissions were not granted/);
  expect(vi.getTimerCount()).toBe(0);
});

test('what a card says after a disconnect is over once a task has connected the account again', async () => {
  const account = { configured: true, mode: 'oauth', email: 'ada@example.com' };
  const connected = { ...account, connected: true, hasGrant: true, permissions: { gmail: true } };
  status = connected;
  const root = document.body.appendChild(document.createElement('div'));
  await act(() => render(<GoogleConnections />, root));
  await pass();
  status = { ...account, email: null, connected: false, hasGrant: false, permissions: {} };
  await click('#google-workspace-oauth-row footer button:nth-child(2)');
  await pass();
  expect(said()).toBe('Disconnected from this device.');

  status = connected;
  sendPageEvent('connections-changed');
  await pass();
  expect(said()).toBe('ada@example.com · Gmail');
});

test('where no access can be asked for, the browser’s sign-in is used, and nothing is offered that leads nowhere', async () => {
  status = { configured: false, mode: 'oauth', connected: false, hasGrant: false, permissions: {} };
  const root = document.body.appendChild(document.createElement('div'));
  await act(() => render(<GoogleConnections />, root));
  await pass();
  expect(said()).toBe('Uses your signed-in browser');
  expect(root.querySelectorAll('#google-workspace-oauth-row :is(button, input)')).toHaveLength(0);
});

test.each([
  ['bob@example.com', { gmail: true }, 'Connected', /connected as bob@example.com/],
  ['ada@example.com', { gmail: false }, 'Authorize Gmail', /Try again, and tick every box/],
])('back from Google as %s with %j, the button says "%s"', async (email, permissions, label, words) => {
  const control: ActionButton = { dataset: {}, disabled: false, textContent: 'Authorize Gmail' };
  status = { connected: true, email: 'ada@example.com', permissions: {} };
  const sources = { apiRequest: window.OrvanApi.request, openExternalAuthorizationUrl: async () => true };
  const authorization = createGoogleAuthorization(sources as never);
  await authorization.authorize({ control, permissions: ['gmail'], onGranted() {} });

  status = { connected: true, email, permissions, authorization: { status: 'connected' } };
  await pass(2000);
  expect([control.textContent, told.join(' ')]).toEqual([label, expect.stringMatching(words)]);
  authorization.dispose();
});

test('a sign-in that was begun elsewhere meanwhile is not told as a refusal of this one', async () => {
  const control: ActionButton = { dataset: {}, disabled: false, textContent: 'Authorize Gmail' };
  status = { connected: false, permissions: {} };
  const sources = { apiRequest: window.OrvanApi.request, openExternalAuthorizationUrl: async () => true };
  const authorization = createGoogleAuthorization(sources as never);
  await authorization.authorize({ control, permissions: ['gmail'], onGranted() {} });
  told.length = 0;
  const permissions = { gmail_read: true };
  status = {
    connected: true,
    permissions,
    authorization: { status: 'connected', permissions: ['gmail_read'] },
  };
  await pass(2000);
  expect([told, control]).toMatchObject([[], { textContent: 'Authorize Gmail', disabled: false }]);
  expect(vi.getTimerCount()).toBe(0);
});

test('whoever closes Google’s tab can connect again, and an answer that still comes counts', async () => {
  const control: ActionButton = { dataset: {}, disabled: false, textContent: 'Connect Calendar' };
  const waiting = { connected: false, permissions: {}, authorization: { status: 'authorizing' } };
  status = waiting;
  let isSigningIn = true;
  const task = { state: () => 'waiting' as const, isSigningIn: () => isSigningIn, resume() {} };
  const sources = { apiRequest: window.OrvanApi.request, openExternalAuthorizationUrl: async () => true };
  const authorization = createGoogleAuthorization(sources as never);
  const onGranted = vi.fn();
  await authorization.authorize({ control, permissions: ['gmail'], task, onGranted });
  await pass(2000);
  expect(control).toMatchObject({ textContent: 'Waiting for Google…', disabled: true });
  isSigningIn = false;
  await pass(2000);
  expect(control).toMatchObject({ textContent: 'Connect Calendar', disabled: false });
  status = { ...waiting, connected: true, permissions: { gmail: true } };
  await pass(2000);
  expect(onGranted).toHaveBeenCalledOnce();
  authorization.dispose();
});

test('beside Gmail, reading is offered until it is granted, and never in a private tab', async () => {
  document.body.innerHTML = '<div id="browser-assistant-workspace-root"></div>';
  const context = { label: 'Gmail', permissions: ['gmail_read'], authorizationStatus: 'authorizing' };
  status = { context };
  const row = createWorkspaceAsk();
  row.update('https://mail.google.com/mail/u/0/');
  await pass();
  await click('[aria-label="Connect Gmail"]');
  expect(asked).toEqual([{ permissions: ['gmail_read'] }]);

  status = { context: { ...context, connected: true } };
  await pass(2000);
  expect(said()).toBe('Read access connected');
  row.update('https://mail.google.com/mail/u/0/', true);
  await pass();
  expect(said()).toBeUndefined();
  row.dispose();
});
