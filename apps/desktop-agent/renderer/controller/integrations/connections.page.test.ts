/*
 * Runs `offerConnectionActions` against a hand-built page and stubbed globals, keeps the callbacks
 * that it registers, and calls them as the card and the buttons would. The first test follows a
 * chosen blog through `resume` to the command and continuation that `runAgentTurn` is given. The
 * second checks what the integrations button passes on for two providers.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ConnectionSetupHost } from '../../contracts/integrations/connecting.ts';
import type { PageParts } from '../page-parts.ts';
import { offerConnectionActions } from './connections.ts';

// The request belongs to turn `first` in both cases. When the task's last turn is `second`,
// something was asked in between, so the blog must stand in the words and the continuation is
// expected to be undefined.
test.each<[string, string, string, string?]>([
  ['the turn that asked for it', 'first', 'Publish jam', 'connection_setup_complete'],
  ['a request that is made anew after another question', 'second', 'Publish jam\n\n(WordPress: News, draft)'],
])('a blog that was chosen reaches %s', async (_what, lastTurnId, command, continuation) => {
  let host: ConnectionSetupHost | undefined;
  const configure = (given: ConnectionSetupHost) => (host = given);
  const json = async () => ({ connections: [{ id: 'b1', label: 'News' }] });
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ configure }) });
  vi.stubGlobal('OrvanApi', { json });
  onTestFinished(() => void vi.unstubAllGlobals());
  const runAgentTurn = vi.fn();
  const page = {
    answerActions: { offer() {} },
    stores: { taskTabs: new Map([['task', { snapshot: { id: 'task', lastTurnId } }]]) },
    turns: { runAgentTurn },
  };
  offerConnectionActions(page as unknown as PageParts);
  const selection = { connectionId: 'b1', hosting: null, status: 'draft' } as const;
  host?.resume({ taskId: 'task', turnId: 'first' }, 'Publish jam', '', selection);
  // `resume` returns before the run starts, and the second case first awaits the list of blogs, so
  // the call has to be waited for.
  await vi.waitFor(() => expect(runAgentTurn).toHaveBeenCalled());
  expect(runAgentTurn.mock.lastCall?.[0]).toBe(command);
  expect(runAgentTurn.mock.lastCall?.[1].continuation).toBe(continuation);
});

test('“Connect Jira” leads to the fields for Jira, and other apps to the top of the page', () => {
  let open: ((button: object) => unknown) | undefined;
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ configure() {} }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const openIntegrations = vi.fn();
  const offer = (actions: { open_integrations: typeof open }) => (open = actions.open_integrations);
  offerConnectionActions({
    answerActions: { offer },
    connections: { openIntegrations },
  } as unknown as PageParts);
  for (const provider of ['Jira', 'Slack']) open?.({ dataset: { provider } });
  expect(openIntegrations.mock.calls).toEqual([[{ integration: 'jira' }], [undefined]]);
});
