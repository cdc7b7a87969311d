import { expect, onTestFinished, test, vi } from 'vitest';

import type { ConversationHandlers } from '../../../contracts/tasks/conversation/conversation.ts';
import type { PageParts } from '../../page-parts.ts';
import { configureAnswers } from './answer-handlers.ts';

const retry = { label: 'Retry', command: 'Order it', primary: true };

function openConversation(said: readonly object[]) {
  const handlers: ConversationHandlers = {};
  const features = {
    configure: (given: ConversationHandlers) => Object.assign(handlers, given),
    taskHasPendingTurn: () => false,
    isRunning: () => false,
    isWaiting: () => false,
    canAnswer: () => null,
    isBeginning: () => false,
    createGrantPermissionAndRetry: () => vi.fn(),
  };
  vi.stubGlobal('OrvanRenderer', { getFeature: () => features });
  vi.stubGlobal('OrvanApi', {});
  vi.stubGlobal('reportError', vi.fn());
  onTestFinished(() => void vi.unstubAllGlobals());
  let messages: unknown = said;
  let draft = 'later';
  const runAgentTurn = vi.fn();
  const page = {
    conversation: {
      conversationMessages: () => messages,
      setConversationMessages: (given: unknown) => (messages = given),
      redactSensitiveMessage: (text: string) => text,
    },
    stores: {
      task: { snapshot: () => ({ currentTaskId: 'task', currentTaskCommand: '' }), resources: {} },
      taskTabs: { session: () => null },
      workspace: { presentation: () => ({}) },
      view: {},
    },
    turns: { runAgentTurn },
    followUps: {
      waiting: () => [],
      askAlone: (_: string, ask: (isTaken: boolean) => unknown) => ask(false),
    },
    unsentText: {
      draftOfTask: () => (change: (text: string) => string) => {
        draft = change(draft);
      },
    },
    connections: { isConnecting: () => false },
  } as never as PageParts;
  configureAnswers(page, () => '');

  return {
    runAgentTurn,
    messages: () => messages,
    draft: () => draft,
    retry(ownerMessageId: string) {
      const button = document.createElement('button');
      button.dataset.ownerMessageId = ownerMessageId;
      handlers.launchCommand?.(button, retry);
    },
  };
}

test('a failure that was tried again no longer offers to', async () => {
  const open = { label: 'Open', action: 'open_written_file' };
  const failed = (id: string) => ({ id, role: 'assistant', text: 'Interrupted.', actions: [retry, open] });
  const conversation = openConversation([failed('one'), failed('two')]);
  conversation.retry('one');
  await vi.waitUntil(() => conversation.runAgentTurn.mock.calls.length === 1, { interval: 1 });
  expect(conversation.messages()).toEqual([{ ...failed('one'), actions: [open] }, failed('two')]);
});

test('a question is tried again with its own files, or not before they are attached again', async () => {
  const asked = 'Order it\n\nAttached: list.txt';
  const said = [
    { id: 'asked', role: 'user', text: asked },
    { id: 'failed', role: 'assistant', text: 'Interrupted.', actions: [retry] },
    { id: 'next', role: 'user', text: 'And now?' },
  ];
  const { runAgentTurn, ...latest } = openConversation(said);
  latest.retry('failed');
  await vi.waitUntil(() => runAgentTurn.mock.calls.length === 1, { interval: 1 });
  expect(runAgentTurn).toHaveBeenCalledWith('Order it', expect.objectContaining({ displayMessage: asked }));

  const replaced = openConversation([
    ...said,
    { id: 'other', role: 'user', text: 'What is that?\n\nAttached: photo.png' },
  ]);
  replaced.retry('failed');
  await vi.waitUntil(() => replaced.draft() !== 'later', { interval: 1 });
  expect(replaced.draft()).toBe('Order it\n\n(Attach again: list.txt)\n\nlater');
  expect(replaced.runAgentTurn).not.toHaveBeenCalled();
});
