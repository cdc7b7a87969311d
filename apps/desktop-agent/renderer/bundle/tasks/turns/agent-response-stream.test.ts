import { expect, it } from 'vitest';
import type { ConversationMessage } from '../../../contracts/tasks/conversation/conversation.ts';
import { TaskTabs } from '../../../page/workspace/task-tabs.ts';
import { createAgentResponseStream } from './agent-response-stream.ts';

const placeholder: ConversationMessage = { id: 'm1', role: 'assistant', text: '', transient: true };
const turn = { workspace: true, streamTurnId: 'turn' };
const pushed = (text: string, streamTurnId = 'turn') => ({
  type: 'answer_delta',
  threadId: 'task',
  streamTurnId,
  text,
});

/** A page that shows the task "task". Polls are answered in turn; without an answer the runtime is out of reach. */
function openPage(answers: (object | undefined)[] = []) {
  const tabs = new TaskTabs();
  tabs.open('task');
  const result = { status: 'working', execution: { userCode: 'SECRET' } };
  tabs.setSnapshot('task', { lastTurnId: 'turn', result: result as never });
  const timers: { readonly callback: () => void; readonly delay: number }[] = [];
  const page = {
    messages: [placeholder] as readonly ConversationMessage[],
    currentTaskId: 'task',
    draws: [] as string[],
    published: [] as unknown[],
    scrolls: 0,
  };
  const stream = createAgentResponseStream({
    async apiRequest(path) {
      expect(path).toBe('/api/agent-turn-stream/task?streamTurnId=turn');
      const answer = answers.shift();
      if (!answer) throw new Error('Out of reach.');
      return Response.json({ ok: true, streamTurnId: 'turn', done: false, ...answer });
    },
    setTimeout: (callback, delay) => timers.push({ callback, delay }),
    getStreamedTaskIds: () => new Set(),
    getTaskTabs: () => tabs,
    getCurrentTaskId: () => page.currentTaskId,
    isTaskProjected: () => true,
    async publishTaskState(_taskId, { snapshot }) {
      expect(JSON.stringify(snapshot)).not.toContain('SECRET');
      page.published.push(snapshot.streamingText);
      throw new Error('No other window.');
    },
    conversationMessages: () => page.messages,
    setConversationMessages(messages) {
      page.messages = messages;
      page.draws.push(messages.at(-1)?.text ?? '');
    },
    scrollConversationMessageStartIntoView: () => page.scrolls++,
    messageElement: () => null,
    showBesideWebsite: ({ id, lastTurnId }, text) => page.draws.push(`beside ${id} ${lastTurnId}: ${text}`),
  });

  /** Lets the poll that is under way end, then tells when the next one will be. */
  async function nextPoll(): Promise<number | undefined> {
    await new Promise((resolve) => setImmediate(resolve));
    const timer = timers.shift();
    timer?.callback();
    return timer?.delay;
  }
  return { page, tabs, stream, nextPoll };
}

it('draws a text once that comes by push and by poll, and keeps it with the task', async () => {
  const { page, tabs, stream, nextPoll } = openPage([{ text: 'One' }, { text: 'One two', done: true }]);
  const stop = stream.startAgentResponseStream('task', turn);
  expect(stream.applyAgentResponseProgress(pushed('One'), { threadId: 'task', ...turn })).toBe(true);
  expect(await nextPoll()).toBe(250);
  expect(await nextPoll()).toBeUndefined();
  expect(page.draws).toEqual(['One', 'One two']);
  expect(page.messages).toMatchObject([
    { id: 'm1', isLiveStreaming: true, state: 'streaming', text: 'One two' },
  ]);
  expect(page.scrolls).toBe(1);
  expect(page.published).toEqual(['One', 'One two']);
  expect(tabs.get('task')?.snapshot?.streamingText).toBe('One two');
  expect(stop()).toBe(true);
  expect(stream.applyAgentResponseDelta('task', 'Too late', turn)).toBe(false);
});

it('asks on while the runtime is out of reach or silent, less often for a task out of sight', async () => {
  const { page, stream, nextPoll } = openPage([undefined, { streamTurnId: undefined }, { text: 'One' }]);
  const stop = stream.startAgentResponseStream('task', turn);
  expect(await nextPoll()).toBe(250);
  page.currentTaskId = 'other';
  expect(await nextPoll()).toBe(1_000);
  expect(await nextPoll()).toBe(1_000);
  expect(page.draws).toEqual([]);
  stop();
  await nextPoll();
  expect(await nextPoll()).toBeUndefined();
});

it('leaves the text of a blocked turn to its result', async () => {
  const { page, stream, nextPoll } = openPage([{ text: 'No.', status: 'blocked', done: true }]);
  const stop = stream.startAgentResponseStream('task', turn);
  expect(await nextPoll()).toBeUndefined();
  expect(page.draws).toEqual([]);
  expect(stop()).toBe(false);
});

it('takes nothing more from a turn once a newer one has begun', () => {
  const { tabs, stream } = openPage();
  const releaseOld = stream.claimAgentResponseTurn('task', turn);
  tabs.setSnapshot('task', { lastTurnId: 'newer' });
  expect(stream.applyAgentResponseDelta('task', 'Old', turn)).toBe(false);

  const newer = { workspace: true, streamTurnId: 'newer' };
  const release = stream.claimAgentResponseTurn('task', newer);
  expect(stream.applyAgentResponseProgress(pushed('Old'), { threadId: 'task', ...newer })).toBe(false);
  expect(releaseOld()).toBe(false);
  expect(stream.applyAgentResponseDelta('task', 'New', newer)).toBe(true);
  expect(release()).toBe(true);
});

it('gives the text of a conversation beside a website to that conversation alone', () => {
  const { page, stream } = openPage();
  const beside = { browserAssistant: true, streamTurnId: 'turn' };
  stream.claimAgentResponseTurn('task', beside);
  expect(stream.applyAgentResponseDelta('task', 'One', beside)).toBe(true);
  expect(page.draws).toEqual(['beside task turn: One']);
});
