import { expect, it } from 'vitest';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { TaskTabs } from '../../../../page/workspace/task-tabs.ts';
import { taskOutput } from './task-output.ts';

function openOutputs(snapshot: TaskTabSnapshot = {}) {
  const tabs = new TaskTabs();
  const saved: object[] = [];
  const visible: string[] = [];
  const page = { currentTaskId: 'a' };
  const epochOf = (taskId: string) => tabs.session(taskId)?.interactionEpoch ?? 0;
  const outputs = taskOutput.init({
    task: {
      getTaskTabs: () => tabs,
      getCurrentId: () => page.currentTaskId,
      captureInteraction: (taskId) => ({ taskId, epoch: epochOf(taskId) }),
      isInteractionCurrent: ({ taskId, epoch }) => epoch === epochOf(taskId),
    },
    conversation: {
      appendVisible: (_role, text) => ({ id: String(visible.push(text)), role: 'assistant', text }),
      snapshot: () => visible.map((text) => ({ role: 'assistant', text })),
    },
    persistence: {
      save: async (entry) => {
        saved.push(entry);
        return null;
      },
      publish: () => undefined,
    },
    resultPresentation: {
      render: ({ assistantMessage = '' }: TaskResult) => void visible.push(assistantMessage),
      conversationWithResult: () => visible.map((text) => ({ role: 'assistant', text })),
      message: ({ assistantMessage = '' }) => assistantMessage,
      redact: String,
      presentation: () => null,
      historySafeResult: (result) => result ?? null,
    },
  });
  for (const taskId of ['a', 'b']) {
    tabs.open(taskId);
    tabs.setSnapshot(taskId, { id: taskId, messages: [{ role: 'user', text: 'Go' }], ...snapshot });
  }
  const texts = (taskId: string) => tabs.get(taskId)?.snapshot?.messages?.map(({ text }) => text);
  return { outputs, tabs, saved, visible, page, texts };
}

it('what is asked of the user while they are elsewhere can still be answered there', () => {
  const { outputs, tabs, page } = openOutputs();
  const output = outputs.capture();
  page.currentTaskId = 'b';
  const permission = { approvalToken: 'token' };
  output.append('assistant', 'Review b.txt', [{ label: 'Approve', command: 'Save both', permission }]);
  expect(tabs.get('a')?.snapshot?.messages?.at(-1)).toMatchObject({
    text: 'Review b.txt',
    askedStep: { command: 'Save both', execution: { reason: 'permission_required', permission } },
  });
});

it('a result that comes after the user has left lands in its own task, once', async () => {
  const { outputs, page, saved, visible, texts } = openOutputs();
  const output = outputs.capture();
  page.currentTaskId = 'b';
  outputs.commitResult(output, { status: 'completed', assistantMessage: 'Done' });
  outputs.commitResult(output, { status: 'completed', assistantMessage: 'Done' });
  expect(texts('a')).toEqual(['Go', 'Done']);
  expect(texts('b')).toEqual(['Go']);
  expect(visible).toEqual([]);
  await expect.poll(() => saved.length).toBe(2);
  expect(saved[0]).toMatchObject({ id: 'a', result: { assistantMessage: 'Done' }, streamingText: '' });
});

it('what comes of a proposal leaves the conversation with the agent that made it', () => {
  const agent = { personalAgentId: 'tutor', personalAgentRevision: 2, agentName: 'Tutor' };
  const execution = { ok: false, reason: 'permission_required', ...agent } as const;
  const { outputs, tabs } = openOutputs({ result: { ok: false, status: 'needs_input', execution } });
  outputs.commitResult(outputs.capture(), { execution: { ok: true, reason: 'proposal_refused' } });
  expect(tabs.get('a')?.snapshot?.result?.execution).toEqual({
    ok: true,
    reason: 'proposal_refused',
    ...agent,
  });
});

it('writes into the conversation on screen, and of a private task keeps nothing', () => {
  const { outputs, saved, visible, texts } = openOutputs({ privateSession: true });
  expect(outputs.capture().append('assistant', 'Hello')).toBe(true);
  expect(visible).toEqual(['Hello']);
  expect(texts('a')).toEqual(['Go', 'Hello']);
  expect(saved).toEqual([]);
});

it('what comes of a step leaves the answer in its task that is not on screen yet', () => {
  const messages = ['Go', 'Which one?'].map((text) => ({ role: 'assistant', text }) as const);
  const { outputs, visible, texts } = openOutputs({ messages });
  visible.push('Go');
  outputs.commitResult(outputs.capture(), { status: 'completed', assistantMessage: 'Sent' });
  outputs.capture().append('assistant', 'Saved');
  expect(texts('a')).toEqual(['Go', 'Which one?', 'Sent', 'Saved']);
});

it('writes no more once the questions of its task have been ended, unless it is renewed', () => {
  const { outputs, tabs } = openOutputs();
  const output = outputs.capture('a');
  const session = tabs.session('a');
  if (session) session.interactionEpoch++;
  expect([output.isAlive(), output.append('assistant', 'Late'), output.store((held) => held)]).toEqual([
    false,
    false,
    null,
  ]);
  expect(output.renew({ taskId: 'b', epoch: 0 })).toBe(false);
  expect([output.renew(), output.append('assistant', 'Now')]).toEqual([true, true]);
});
