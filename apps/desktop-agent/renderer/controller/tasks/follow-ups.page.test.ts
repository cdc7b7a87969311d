import { expect, onTestFinished, test, vi } from 'vitest';

import type { PageParts } from '../page-parts.ts';
import { askNext, hearWaiting, nextServerAddress } from './follow-ups.ts';

/** A task on screen, and what becomes of words that are typed into it. */
function openTask({
  currentExecution = {},
  isWorking = false,
  isRunning = false,
  isConnecting = false,
  isBeginning = false,
  canAnswer = null as boolean | null,
  hasRun = false,
}) {
  const features = {
    taskHasPendingTurn: () => isWorking,
    isRunning: () => isRunning,
    isWaiting: () => false,
    isBeginning: () => isBeginning,
    canAnswer: () => canAnswer,
  };
  vi.stubGlobal('OrvanRenderer', { getFeature: () => features });
  onTestFinished(() => void vi.unstubAllGlobals());
  const onReply = vi.fn(() => new Promise<boolean>(() => undefined));
  const runAgentTurn = vi.fn();
  const enqueue = vi.fn(() => true);
  const drain = vi.fn(() => false);
  const stopWorkspaceGeneration = vi.fn();
  const task = { currentTaskId: 'task', currentTaskCommand: '', currentExecution };
  const page = {
    stores: {
      task: {
        snapshot: () => task,
        resources: { automationRuns: new Map(hasRun ? [[vi.fn(), 'task']] : []) },
      },
      taskTabs: { session: () => ({ inlineApproval: { options: { onReply } } }) },
      workspace: { presentation: () => ({}) },
      view: {},
    },
    turns: { runAgentTurn, stopWorkspaceGeneration },
    followUps: { enqueue, drain },
    connections: { isConnecting: () => isConnecting },
  } as never as PageParts;
  return { page, onReply, runAgentTurn, enqueue, drain, stopWorkspaceGeneration };
}

test.each([
  ['a question asked since', { action: 'create_workspace_file', needsUserInput: true }, false, false],
  ['a proposal made since', { reason: 'permission_required' }, false, false],
  ['the card, when nothing was asked since', { action: 'direct_answer' }, false, true],
  // The details that an automation asked for before it came to its card.
  ['the card of the turn that still runs', { action: 'workflow_input', needsUserInput: true }, true, true],
])('words below the card of an automation answer %s', async (_, currentExecution, isWorking, isForCard) => {
  const { page, onReply, runAgentTurn } = openTask({ currentExecution, isWorking });
  await askNext(page, 'no');
  expect([onReply.mock.calls.length, runAgentTurn.mock.calls.length]).toEqual(isForCard ? [1, 0] : [0, 1]);
});

test.each([
  ['is asked next when it is no answer', false, 0, 1],
  ['is asked no more when it is one', true, 2, 0],
])(
  'what was typed before a card opens is heard by it at once, and %s',
  async (_, isAnswer, dropped, drained) => {
    const { page, onReply, drain } = openTask({ isWorking: true });
    const drop = vi.fn();
    const waiting = [
      { message: 'Stop' },
      { message: 'Then tea', awaitsDecision: true },
      { message: 'Nothing to Bob' },
    ];
    Object.assign(page.followUps, { waiting: () => waiting, drop });
    vi.stubGlobal('OrvanRenderer', { surfaceState: () => ({ patch: () => undefined }) });
    onReply.mockResolvedValue(isAnswer);
    hearWaiting(page, 'task');
    await new Promise(setImmediate);
    expect(onReply.mock.calls).toEqual([['Stop\n\nNothing to Bob']]);
    expect([drop.mock.calls.length, drain.mock.calls.length]).toEqual([dropped, drained]);
  },
);

test('words that the running turn has asked for do not wait for its end', async () => {
  const asking = openTask({ isWorking: true, canAnswer: true });
  await askNext(asking.page, 'at 10');
  expect(asking.runAgentTurn).toHaveBeenCalledWith('at 10', {});
  expect(asking.enqueue).not.toHaveBeenCalled();

  const withCard = openTask({ isWorking: true, canAnswer: false });
  await askNext(withCard.page, 'at 10');
  expect(withCard.runAgentTurn).not.toHaveBeenCalled();
  expect(withCard.enqueue).toHaveBeenCalled();
});

test.each([
  ['a step runs that another window approved', { isRunning: true }],
  ['an app is being connected', { isConnecting: true }],
  ['an agent has only been opened', { isBeginning: true }],
])('what is asked while %s waits for its end', async (_, task) => {
  const { page, runAgentTurn, enqueue } = openTask({ currentExecution: { needsUserInput: true }, ...task });
  await askNext(page, 'Wait, do not send it');
  expect(enqueue).toHaveBeenCalledWith('task', 'Wait, do not send it', {});
  expect(runAgentTurn).not.toHaveBeenCalled();
});

test('the first turn of an agent does not wait for itself', async () => {
  const { page, runAgentTurn } = openTask({ isBeginning: true, currentExecution: { needsUserInput: true } });
  await askNext(page, 'Find jobs', { execute: vi.fn() });
  expect(runAgentTurn).toHaveBeenCalledOnce();
});

test('what is asked just after another window has asked waits, also before this one has heard of that', async () => {
  const { page, runAgentTurn, enqueue, drain } = openTask({});
  await askNext(page, 'And then?', {}, true);
  expect(enqueue).toHaveBeenCalledWith('task', 'And then?', {});
  // Nobody may tell of a turn that has ended by now.
  expect(drain).toHaveBeenCalledWith('task');
  expect(runAgentTurn).not.toHaveBeenCalled();
});

test.each([
  ['Stop, not to Kim', 'an approved step', { isRunning: true }, 1],
  ['Stop, not to Kim', 'an automation', { isWorking: true, hasRun: true }, 1],
  ['Stop, not to Kim', 'an answer', { isWorking: true }, 0],
  ['Then tell Kim', 'an approved step', { isRunning: true }, 0],
  ['No rush, take your time', 'an approved step', { isRunning: true }, 0],
  ['Never mind, I’ll tell Kim', 'an approved step', { isRunning: true }, 1],
  ['Never mind the typo', 'an approved step', { isRunning: true }, 0],
])('"%s" during %s: stopped %j', async (words, _, task, times) => {
  const { page, enqueue, stopWorkspaceGeneration } = openTask(task);
  await askNext(page, words);
  expect(stopWorkspaceGeneration).toHaveBeenCalledTimes(times);
  expect(enqueue).toHaveBeenCalledWith('task', words, {});
});

test.for([
  ['https://mcp.example.com/v1', 'connected', 'https://mcp.example.com/v1'],
  ['https://shop.example/mcp', 'connected', 'https://shop.example/mcp'],
  ['https://shop.example/mcp', 'connecting', ''],
  ['https://shop.example/offers', 'connected', ''],
  ['What does https://shop.example/mcp do?', 'connected', ''],
] as const)('"%s" typed when an app is %s: the next server is "%s"', ([text, stage, address]) => {
  const currentExecution = { mcpConnectionState: { stage } };
  const page = { stores: { task: { snapshot: () => ({ currentExecution }) } } } as unknown as PageParts;
  expect(nextServerAddress(page, text)).toBe(address);
});
