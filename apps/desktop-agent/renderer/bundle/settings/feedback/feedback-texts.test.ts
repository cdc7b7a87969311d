import { expect, test } from 'vitest';
import { feedbackMessage, redactFeedbackSecrets, taskFeedbackContext } from './feedback-texts.ts';

test.each([
  ['Authorization: Bearer abc', 'Authorization=[redacted]'],
  ['api-key: abc, and more', 'api-key=[redacted], and more'],
  ['{"password": "two words"}', '{"password=[redacted]}'],
  ['access_token=abc; next', 'access_token=[redacted]; next'],
  ['a token of thanks', 'a token of thanks'],
  ['Created /home/ana/profiles/one/workspace/todo.txt.', 'Created todo.txt in your workspace.'],
  ['const token = getToken(user.id);', 'const token = getToken(user.id);'],
])('support reads %s as %s', (text, shown) => {
  expect(redactFeedbackSecrets(text)).toBe(shown);
});

test('support gets no password that the person typed into the message', () => {
  const entries = { quality: 'needs_work', comment: 'PIN 4711 failed' };
  const description = 'My password is Lilac44, see const token = getToken();';
  expect(feedbackMessage({ kind: 'report', description, ...entries })).toBe(
    '[AI content report]\nReason: PIN [redacted] failed\n\nReported AI response:\nMy password is [redacted], see const token = getToken();',
  );
});

test('a task’s summary leaves out what is private in its address and its messages', () => {
  const summary = taskFeedbackContext({
    command: 'Sign in',
    browserUrl: 'https://me:pw@shop.test/cart?session=1#top',
    execution: { execution: { action: 'open_url' } },
    messages: [
      { role: 'user', text: 'password: hunter2' },
      { role: 'assistant', text: ' ' },
    ],
  });
  expect(summary.split('\n').slice(1)).toEqual([
    'Request: Sign in',
    'Website: https://shop.test/cart',
    'Task path: open_url',
    'Recent conversation:',
    'You: password=[redacted]',
  ]);
});
