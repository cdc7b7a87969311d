import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import { dispatchDesktopRequest } from '../../runtime/dispatch.ts';
import type { RouteReply } from '../../runtime/route.ts';
import {
  createProviderConnectionRouteHandler,
  PROVIDER_CALLBACK_PATH,
  sendConnectionCallbackError,
  sendConnectionCallbackPage,
  sendConnectionCallbackResult,
} from './callback-page.ts';

test.each<[string, number, (reply: RouteReply) => void]>([
  ['connected', 200, (reply) => sendConnectionCallbackResult(reply, { ok: true })],
  ['cancelled', 200, (reply) => sendConnectionCallbackResult(reply, { ok: false, cancelled: true })],
  ['error', 400, (reply) => sendConnectionCallbackResult(reply, { ok: false })],
  [
    'expired',
    400,
    (reply) => sendConnectionCallbackError(reply, codedError('GOOGLE_AUTHORIZATION_RESTART_REQUIRED', '')),
  ],
  ['return', 200, (reply) => sendConnectionCallbackPage(reply, 'return')],
])(
  'the page for "%s" tells the host so, and allows exactly its own style and script',
  async (state, status, send) => {
    const page = await dispatchDesktopRequest(async (_request, reply) => send(reply), {
      method: 'GET',
      url: '/',
      headers: {},
    });
    expect(page).toMatchObject({ status, headers: { 'x-orvan-connection-state': state } });
    for (const kind of ['style', 'script']) {
      const [, inline = ''] = new RegExp(`<${kind}>(.*)</${kind}>`, 's').exec(String(page.body)) ?? [];
      expect(page.headers['content-security-policy']).toContain(
        `${kind}-src 'sha256-${createHash('sha256').update(inline).digest('base64')}';`,
      );
    }
  },
);

test.each([
  ['access_denied', 'cancelled'],
  ['server_error', 'error'],
])('an app that sends the person back with "%s" is told of as "%s"', async (error, state) => {
  const finishProviderAuthorization = () => Promise.reject(new Error('No code.'));
  const handle = createProviderConnectionRouteHandler({ finishProviderAuthorization });
  const page = await dispatchDesktopRequest(async (request, reply) => void (await handle(request, reply)), {
    method: 'GET',
    url: `${PROVIDER_CALLBACK_PATH}?state=s&error=${error}`,
    headers: {},
  });
  expect(page.headers['x-orvan-connection-state']).toBe(state);
});
