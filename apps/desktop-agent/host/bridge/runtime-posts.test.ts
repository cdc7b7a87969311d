import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { HostToRuntimeMessage } from '#shared/processes/messages.ts';
import { createRuntimeCalls } from './runtime-calls.ts';
import { createRuntimePosts } from './runtime-posts.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function postsOf(send: (message: HostToRuntimeMessage) => boolean) {
  const calls = createRuntimeCalls({ send });
  const answer = (requestId: string, status: number, body?: unknown) =>
    calls.receive({ type: 'orvan-api:dispatch-result', requestId, status, headers: {}, body });
  return { ...createRuntimePosts(calls), calls, answer };
}

describe('a post of the host', () => {
  it('numbers its requests in one row and gives what each form of it promises', async () => {
    const send = vi.fn(() => true);
    const posts = postsOf(send);
    const choice = posts.callRuntimeJson('/api/feedback', { description: 'Cookies?' });
    const rewrite = posts.callRuntimeResponse('/api/feedback', {});
    const allowance = posts.callRuntimeWithStatus('/api/feedback', {});
    const refused = posts.callRuntimeJson('/api/feedback', {});
    posts.answer('cookies:1', 200, '{"result":{"control":2}}');
    posts.answer('writing:2', 200, { text: 'Better.' });
    posts.answer('cookies:3', 409, { code: 'LATER' });
    posts.answer('cookies:4', 500, { result: 'nobody reads this' });
    expect(send).toHaveBeenCalledWith({
      type: 'orvan-api:dispatch',
      requestId: 'cookies:1',
      method: 'POST',
      url: '/api/feedback',
      headers: {},
      body: { description: 'Cookies?' },
    });
    expect(await choice).toEqual({ control: 2 });
    expect(await rewrite).toEqual({ text: 'Better.' });
    expect(await allowance).toEqual({ status: 409, body: { code: 'LATER' } });
    expect(await refused).toBe(null);
  });

  it('gives nothing without a runtime, after its time, and when the runtime exits', async () => {
    expect(await postsOf(() => false).callRuntimeJson('/api/feedback', {})).toBe(null);

    const posts = postsOf(() => true);
    const late = posts.callRuntimeResponse('/api/feedback', {}, 45_000);
    await vi.advanceTimersByTimeAsync(45_000);
    expect(posts.answer('writing:1', 200, { text: 'Too late.' })).toBe(true);
    expect(await late).toBe(null);

    const cut = posts.callRuntimeWithStatus('/api/feedback', {});
    posts.calls.runtimeExited();
    expect(await cut).toEqual({ status: undefined, body: undefined });
    expect(vi.getTimerCount()).toBe(0);
  });

  it('waits for minutes for what can be stopped, and asks the runtime to stop it once it is no longer wanted', async () => {
    const send = vi.fn(() => true);
    const posts = postsOf(send);
    const unwanted = new AbortController();
    const slow = posts.callRuntimeResponse('/api/feedback', {}, unwanted.signal);
    await vi.advanceTimersByTimeAsync(240_000);
    unwanted.abort();
    expect(send).toHaveBeenLastCalledWith({ type: 'orvan-api:cancel', requestId: 'writing:1' });
    posts.answer('writing:1', 200, { text: 'At last.' });
    expect(await slow).toEqual({ text: 'At last.' });
  });
});
