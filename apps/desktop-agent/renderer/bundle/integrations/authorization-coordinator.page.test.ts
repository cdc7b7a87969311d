import { expect, onTestFinished, test, vi } from 'vitest';
import type { SiteMcpConnectionStatus as Status } from '#shared/providers/site-access.ts';
import { onPageEvent } from '../../page/utilities/page-events.ts';
import { createMcpConnectionFlow } from './authorization-coordinator.ts';

const server = { origin: 'https://example.com', serverId: 's1', label: 'Notes MCP' };
const WAITING = { state: 'awaiting_login', attemptId: 'a1' };
const pass = vi.advanceTimersByTimeAsync;

function openFlow() {
  vi.useFakeTimers();
  const replies: Record<string, object | Error> = {
    start: { ...WAITING, authorizationUrl: 'https://login.example.com/' },
  };
  const asked: string[] = [];
  const announced: string[] = [];
  const complete = vi.fn(() => true);
  const flow = createMcpConnectionFlow();
  flow.configureAuthorization({
    async request(action) {
      asked.push(action);
      const reply = replies[action] ?? WAITING;
      if (reply instanceof Error) throw reply;
      return reply as Status;
    },
    capture: () => ({ complete }),
    openAuthorization: async () => ({ pageId: 'tab' }),
  });
  const stop = onPageEvent('mcp-connection-state', ({ connection }) => announced.push(connection.state));
  onTestFinished(() => {
    stop();
    flow.dispose();
    vi.useRealTimers();
  });
  return { ...flow, replies, asked, announced, complete };
}

test('a sign-in is watched through failed polls until it succeeds, and its conversation is told once', async () => {
  const flow = openFlow();
  await flow.connect(server, 'start');
  flow.replies.status = new Error('Offline');
  await pass(6999);
  expect(flow.asked).toEqual(['start', 'status']);
  flow.replies.status = { state: 'connected', attemptId: 'a1' };
  await pass(60_000);
  expect(flow.announced).toEqual(['awaiting_login', 'connected']);
  expect(flow.complete.mock.calls).toEqual([[expect.stringMatching(/^Notes access is reconnected to Ask/)]]);
  expect(flow.pending(server)).toBe(false);
});

test('an attempt that was replaced, here or in the runtime, announces nothing', async () => {
  const flow = openFlow();
  const first = flow.connect(server, 'start');
  await flow.connect(server, 'start');
  expect(await first).toBeNull();
  flow.replies.status = { state: 'connected', attemptId: 'another' };
  await pass(60_000);
  expect(flow.asked).toEqual(['start', 'start', 'status']);
  expect(flow.announced).toEqual(['awaiting_login']);
});

test('a page that fails is reported until the runtime has heard, and polling goes on if it still waits', async () => {
  const flow = openFlow();
  flow.observePage('tab', { phase: 'failed', failed: true });
  await flow.connect(server, 'start');
  expect(flow.asked).toEqual(['start']);

  flow.replies['authorization-failed'] = new Error('Offline');
  flow.observePage('tab', { phase: 'document', httpStatus: 404 });
  await pass(4000);
  flow.replies['authorization-failed'] = WAITING;
  await pass(5000);
  expect(flow.asked).toEqual(['start', 'authorization-failed', 'authorization-failed', 'status', 'status']);
});
