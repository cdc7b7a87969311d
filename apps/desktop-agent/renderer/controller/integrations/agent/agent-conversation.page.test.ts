import { expect, test, vi } from 'vitest';
import type { TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import type { PageParts } from '../../page-parts.ts';
import { createAgentConversation } from './agent-conversation.ts';

test('what was filled in before a restart stands in the same question again, once, and in no other', async () => {
  const options = { title: 'Website URL', inputValue: 'tea.example' };
  const snapshot = { pendingInteraction: { type: 'task-input', options } };
  const page = {
    stores: { taskTabs: { get: () => ({ snapshot }) } },
    followUps: { waiting: () => [] },
    outputs: { capture: () => ({ isAlive: () => true }) },
    taskQuestions: {
      open: async ({ inputValue }: TaskInputOptions) => ({
        confirmed: true,
        value: inputValue ?? '',
        values: {},
      }),
    },
  } as unknown as PageParts;
  const askInTurn = async (...titles: string[]) => {
    const conversation = createAgentConversation(page, 'task', () => {});
    const filledIn: (string | undefined)[] = [];
    for (const title of titles) filledIn.push((await conversation.ask({ title }))?.value);
    return filledIn;
  };
  expect(await askInTurn('Website URL', 'Website URL')).toEqual(['tea.example', '']);
  expect(await askInTurn('MCP server URL', 'Website URL')).toEqual(['', '']);
});

test.for([
  ['awaiting_login', 'needs_input', 0],
  ['finished', 'completed', 1],
] as const)(
  'at the stage "%s" the task is %s, and what was typed meanwhile goes on %i times',
  ([stage, status, times]) => {
    const snapshot = { result: {} };
    const drain = vi.fn();
    const page = {
      stores: { taskTabs: { get: () => ({ snapshot }) } },
      followUps: { drain },
      outputs: {
        capture: () => ({
          store: (change: (before: object) => object) => Object.assign(snapshot, change(snapshot)),
          // The task is not on screen.
          commitVisible() {},
        }),
      },
    } as unknown as PageParts;
    createAgentConversation(page, 'task', () => {}).save({ stage });
    expect(snapshot.result).toMatchObject({ status, execution: { needsUserInput: times === 0 } });
    expect(drain).toHaveBeenCalledTimes(times);
  },
);
