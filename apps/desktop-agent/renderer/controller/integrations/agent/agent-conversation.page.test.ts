import { expect, test } from 'vitest';
import type { TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import type { PageParts } from '../../page-parts.ts';
import { createAgentConversation } from './agent-conversation.ts';

test('what was filled in before a restart stands in the same question again, once, and in no other', async () => {
  const options = { title: 'Website URL', inputValue: 'tea.example' };
  const snapshot = { pendingInteraction: { type: 'task-input', options } };
  const page = {
    stores: { tabs: { get: () => ({ snapshot }) } },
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
