/*
 * Tests the message handler and the browser session answers against a stub peer and a stub cookie
 * store. The first test sends messages through the handler and looks at what the peer heard; the
 * others call the session answers directly. `setCookie` is shared by the session cases, which
 * clear it before they act.
 */
import { expect, test, vi } from 'vitest';

import type { RuntimeToHostMessage } from '#shared/processes/messages.ts';
import type { Partition } from '#shell/types/index.ts';
import { createPeer } from '../testing/runtime-peer.ts';
import { createBrowserSessionAnswers } from './browser-session-answers.ts';
import { createRuntimeMessageHandler, type HostAnswers } from './handle-runtime-message.ts';

const answers = {
  'orvan-browser:render-lease': () => undefined,
  ...createBrowserSessionAnswers({
    // Has to be a function: `partition` is declared further down, and reading it here at once
    // would throw.
    partition: () => partition,
    accountUrl: () => 'https://me.example/account',
  }),
  'orvan-profile:activate': () => Promise.reject(new Error('broken')),
  'orvan-credentials:request': () => ({ ok: true }),
  'orvan-network:status': () => ({ online: false }),
} satisfies Partial<HostAnswers>;
const setCookie = vi.fn();
const partition = {
  cookies: { set: setCookie, get: async () => [{ name: 'SID', value: 'secret', domain: '.g.example' }] },
} as unknown as Partition;

test('a request is answered under its own id; what has none, or is not known, is left alone', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const peer = createPeer();
  const failed = vi.fn();
  const handle = createRuntimeMessageHandler(answers, { 'orvan-runtime:operation-failure': failed });
  // In turn: no id, so its handler is not even called; a handler that rejects, which is logged and
  // not answered; a name that plain objects inherit, which `Object.hasOwn` keeps out; a handler
  // that returns undefined; a notice for the listener; and one request that gets its answer.
  const messages = [
    { type: 'orvan-network:status' },
    { type: 'orvan-profile:activate', requestId: 'broken' },
    { type: 'toString', requestId: 'unknown' },
    { type: 'orvan-browser:render-lease', requestId: 'unanswered', operation: 'release' },
    { type: 'orvan-runtime:operation-failure', kind: 'x' },
    { type: 'orvan-network:status', requestId: 'a' },
  ];
  // `handle` returns before the answers are ready, hence the wait below. The exact list also fails
  // if another message was answered by then.
  for (const message of messages) handle(message as RuntimeToHostMessage, peer);
  await vi.waitFor(() =>
    expect(peer.heard).toEqual([{ type: 'orvan-network:status-result', requestId: 'a', online: false }]),
  );
  expect(failed).toHaveBeenCalledOnce();
});

const type = 'orvan-browser:set-hosted-session';
const session = { type, requestId: 'r', url: 'https://me.example/home', token: 't', expiresIn: 60 } as const;

// The second case has the right host but the wrong scheme, and an origin includes both.
test.each([
  [{ url: 'https://evil.example/' }, 'The account details address is unavailable in this build.'],
  [{ url: 'http://me.example/' }, 'The account details address is unavailable in this build.'],
  [{ token: '' }, 'The account session is unavailable.'],
])('the account session is refused with %j', async (change, error) => {
  const answer = createBrowserSessionAnswers({ partition: () => partition, accountUrl: () => session.url });
  setCookie.mockClear();
  expect(await answer[type]({ ...session, ...change })).toEqual({ ok: false, error });
  // Address and token are checked before the store is touched, so a refusal leaves no cookie.
  expect(setCookie).not.toHaveBeenCalled();
});

// The lifetime is held between one second and a year: NaN counts as 0 and is raised to 1, and ten
// years are cut to 31,536,000.
test.each([
  [60, 60],
  [0, 1],
  [Number.NaN, 1],
  [315_360_000, 31_536_000],
])('an account session of %d s lives for %d s', async (expiresIn, lifetime) => {
  setCookie.mockClear();
  // 5,000,400 ms is 5000.4 s, rounded down to 5000, so a session of 60 s expires at 5060.
  vi.useFakeTimers({ now: 5_000_400 });
  const answer = createBrowserSessionAnswers({ partition: () => partition, accountUrl: () => session.url });
  expect(await answer[type]({ ...session, expiresIn })).toEqual({ ok: true });
  vi.useRealTimers();
  expect(setCookie).toHaveBeenCalledWith({
    url: 'https://me.example',
    name: 'orvanta_web_session',
    value: 't',
    domain: 'me.example',
    path: '/',
    secure: true,
    httpOnly: true,
    sameSite: 'lax',
    expires: 5000 + lifetime,
  });
});

test('of cookies the runtime learns where they are from, never what they hold', async () => {
  // Listing cookies does not depend on an account address, so none is given.
  const answer = createBrowserSessionAnswers({ partition: () => partition, accountUrl: () => undefined });
  expect(await answer['orvan-browser:get-google-session-cookies']()).toEqual({
    cookies: [{ domain: '.g.example', name: 'SID' }],
  });
});
