import { expect, test } from 'vitest';
import type { ConversationMessage } from '../../../../contracts/tasks/conversation/conversation.ts';
import { savedConversation } from './saved-conversation.ts';

test('only what was said is saved, without secrets', () => {
  const sources = [
    { url: 'http://plain.test', title: 'Plain' },
    { url: 'https://me:pw@site.test', title: 'With a password' },
    { url: 'https://site.test/a', title: ' token-1 ' },
    ...Array(5).fill({ url: 'https://site.test/b', title: '' }),
    { url: 'https://site.test/ninth', title: 'Ninth' },
  ];
  const messages: ConversationMessage[] = [
    { id: '1', role: 'user', text: ' my token-1 ' },
    { id: '2', role: 'assistant', text: 'Working', transient: true },
    { id: '3', role: 'assistant', text: ' ' },
    {
      id: '4',
      role: 'assistant',
      text: 'Done',
      sources,
      generatedImage: { assetId: 'a'.repeat(32), width: 4097, height: 10 },
      browserActionTrace: [{ tool: 'click', arguments: 'secret' }],
    },
  ];
  const saved = savedConversation(messages, (text) => text.replace('token-1', '[hidden]'));
  expect(saved).toEqual([
    { role: 'user', text: 'my [hidden]' },
    {
      role: 'assistant',
      text: 'Done',
      sources: [
        { title: '[hidden]', url: 'https://site.test/a' },
        ...Array(5).fill({ title: 'site.test', url: 'https://site.test/b' }),
      ],
      generatedImage: { assetId: 'a'.repeat(32), width: null, height: 10 },
      browserActionTrace: [{ tool: 'click' }],
    },
  ]);
});
