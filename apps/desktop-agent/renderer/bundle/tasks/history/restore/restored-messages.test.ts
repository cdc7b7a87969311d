import { expect, test } from 'vitest';

import type { ConversationMessage } from '../../../../contracts/tasks/conversation/conversation.ts';
import { writtenFileActions } from '../../answers/actions/written-file-actions.ts';
import { savedConversation } from '../../conversation/messages/saved-conversation.ts';
import { normalizeRestoredConversationHistory } from './restored-conversation.ts';
import { buildRestoredConversationMessages } from './restored-messages.ts';

test('every answer goes on offering the file that it has written', () => {
  const execution = (path: string) => ({ ok: true, path, bytes: 3 });
  const answer = (path: string) => ({
    role: 'assistant',
    text: `Created ${path}.`,
    actions: writtenFileActions(execution(path)),
  });
  const answers = [answer('a.txt'), answer('b.txt')];
  const shown = [{ role: 'user', text: 'Two files' }, ...answers];
  const saved = savedConversation(shown as ConversationMessage[]);
  const result = { status: 'completed', execution: execution('b.txt') } as never;
  const texts = { redactSensitiveTaskText: String, resultConversationMessage: () => 'Created b.txt.' };
  const messages = normalizeRestoredConversationHistory(saved, 'Two files', result, null, texts);
  const page = {
    conversation: {
      ...texts,
      buildConversationMessage: (_: string, __: string, actions: unknown) => actions,
    },
    resultFormat: {
      formatMovieResponseForDisplay: (_: unknown, text: string) => text,
      isTypedActionRetryResult: () => false,
    },
  } as never;
  const restored = { messages, result, savedCommand: '', command: '', lastRequest: '', title: '' };
  const actions = buildRestoredConversationMessages(page, restored).slice(1);
  expect(actions).toEqual(answers.map((message) => message.actions));
});
