import { expect, onTestFinished, test, vi } from 'vitest';

import type { ConversationHandlers } from '../../../contracts/tasks/conversation/conversation.ts';
import type { PageParts } from '../../page-parts.ts';
import { configureAnswers } from './answer-handlers.ts';

test('a failure that was tried again no longer offers to', async () => {
  const handlers: ConversationHandlers = {};
  const features = {
    configure: (given: ConversationHandlers) => Object.assign(handlers, given),
    taskHasPendingTurn: () => false,
    isRunning: () => false,
    isWaiting: () => false,
    canAnswer: () => null,
    createGrantPermissionAndRetry: () => vi.fn(),
  };
  vi.stubGlobal('OrvanRenderer', { getFeature: () => features });
  vi.stubGlobal('OrvanApi', {});
  vi.stubGlobal('reportError', vi.fn());
  onTestFinished(() => void vi.unstubAllGlobals());
  const retry = { label: 'Retry', command: 'Order it', primary: true };
  const open = { label: 'Open', action: 'open_written_file' };
  const failed = (id: string) => ({ id, role: 'assistant', text: 'Interrupted.', actions: [retry, open] });
  let messages: unknown = [failed('one'), failed('two')];
  const runAgentTurn = vi.fn();
  const page = {
    conversation: {
      conversationMessages: () => messages,
      setConversationMessages: (given: unknown) => (messages = given),
    },
    stores: {
      task: { snapshot: () => ({ currentTaskId: 'task', currentTaskCommand: '' }), resources: {} },
      tabs: { session: () => null },
      workspace: { presentation: () => ({}) },
      view: {},
    },
    turns: { runAgentTurn },
    followUps: { waiting: () => [] },
    connections: { isConnecting: () => false },
  } as never as PageParts;
  configureAnswers(page, () => '');

  const button = document.createElement('button');
  button.dataset.ownerMessageId = 'one';
  handlers.launchCommand?.(button, retry);
  await vi.waitUntil(() => runAgentTurn.mock.calls.length === 1, { interval: 1 });
  expect(messages).toEqual([{ ...failed('one'), actions: [open] }, failed('two')]);
});
