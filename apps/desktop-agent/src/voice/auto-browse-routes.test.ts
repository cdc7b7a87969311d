/*
 * Sends requests through the desktop dispatcher to the Auto Browse routes, with a planner that
 * each test supplies and faked hosted access. One helper builds the routes and gives back a way to
 * post and a way to read the log. The tests pin down what a trace may hold, which facts reach the
 * planner, and how refusals are answered.
 */
import { expect, onTestFinished, test, vi } from 'vitest';

import { AUTO_BROWSE_TRACE_HEADER } from '#shared/voice/auto-browse.ts';
import { createFakeHostedServices } from '../hosted/access/fake-hosted-services.ts';
import { createBrowserRuntimes } from '../runtime/browser-runtimes.ts';
import { dispatchDesktopRequest } from '../runtime/dispatch.ts';
import { createAutoBrowseRoutes } from './auto-browse-routes.ts';

function openRoutes(planConversationTurn: (facts: object) => Promise<Record<string, unknown>>) {
  // The trace is read from what reaches console.info, so traced() needs each logged line to be
  // valid JSON. Restoring the spy keeps one test's lines out of the next.
  const log = vi.spyOn(console, 'info').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const ask = createAutoBrowseRoutes({
    ai: { planConversationTurn } as never,
    browser: createBrowserRuntimes(null, ''),
    hostedServices: createFakeHostedServices({ connected: true, source: 'environment' }),
  });
  return {
    traced: () => log.mock.calls.map(([line]) => JSON.parse(line)),
    // With the default empty trace id the call belongs to no session, and traceOf then writes
    // nothing.
    post: async (path: string, body: object, traceId = '') => {
      const headers = { [AUTO_BROWSE_TRACE_HEADER]: traceId };
      const call = { method: 'POST', url: `/api/auto-browse/${path}`, headers, body };
      const { status, body: answer } = await dispatchDesktopRequest(async (request, reply) => {
        await ask(request, reply);
      }, call);
      return [status, answer];
    },
  };
}

test('the log learns counts and flags of a session, and nothing that was said', async () => {
  const { post, traced } = openRoutes(async () => ({ ok: true }));
  // Each value tests one rule: 250,000 is capped at 100,000, 40 letters are cut to 32, the flag
  // passes, and transcript is on no list and must vanish.
  const details = {
    transcriptLength: 250_000,
    stage: 's'.repeat(40),
    hasTabId: true,
    transcript: 'My secret',
  };
  // The first call lacks a trace id and the second names an event that is not in TRACED_EVENTS, so
  // neither may be logged.
  await post('trace', { event: 'flow_failed', details });
  await post('trace', { event: 'anything', details }, 'session');
  expect(traced()).toEqual([]);
  expect(await post('trace', { event: 'flow_failed', details }, 't'.repeat(200))).toEqual([
    200,
    { ok: true },
  ]);
  expect(traced()).toEqual([
    {
      event: 'auto_browse_flow_failed',
      traceId: 't'.repeat(96),
      transcriptLength: 100_000,
      stage: 's'.repeat(32),
      hasTabId: true,
    },
  ]);
});

test('the planner gets what it can use of the window, and its refusal reaches the person', async () => {
  const asked: object[] = [];
  const { post } = openRoutes(async (facts) => {
    asked.push(facts);
    return { ok: false, error: 'Say it again.' };
  });
  // The first of the 150 spaces has no name. Filtering comes before the cut to 100, so the planner
  // sees s1 to s100, not s1 to s99.
  const spaces = Array.from({ length: 150 }, (_, index) => ({ id: `s${index}`, name: index ? 'Space' : '' }));
  const context = { spaces, savedApps: [{ id: 'a', title: 'A', url: 'file:///a' }], currentTabId: 't' };
  expect(await post('plan', { message: ' Go home ', context })).toEqual([
    422,
    { ok: false, error: 'Say it again.' },
  ]);
  expect(asked).toMatchObject([{ message: 'Go home', savedApps: [], activePageContext: false }]);
  expect(asked[0]).toHaveProperty('spaces.length', 100);
  expect(asked[0]).toHaveProperty('spaces.0.id', 's1');
  expect(await post('plan', { message: ' ' })).toMatchObject([400, { ok: false }]);
});

test('a tab that is gone is no page to ask about', async () => {
  const { post } = openRoutes(async () => ({ ok: true }));
  const answer = [409, { ok: false, error: 'The destination tab is unavailable.' }];
  expect(await post('page-ready', {})).toEqual(answer);
});
