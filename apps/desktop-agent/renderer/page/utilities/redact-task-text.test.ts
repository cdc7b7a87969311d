import { expect, test } from 'vitest';
import { redactSensitiveTaskText } from './redact-task-text.ts';

test.each([
  ['my API key: abcdefghij123456 works', 'my API key [redacted] works'],
  ['API key: AbCdEfGh1234/opQr~St+Uv==', 'API key [redacted]'],
  ['bearer token is abc', 'bearer token is abc'],
  ['the GitHub  access key=abcdefghij123456.', 'the GitHub access key: [redacted].'],
  [`take ghp_${'a1'.repeat(10)}.`, 'take [redacted GitHub token].'],
  [`take ghp_${'a'.repeat(19)}.`, `take ghp_${'a'.repeat(19)}.`],
  ['How does API key authentication work?', 'How does API key authentication work?'],
  [null, ''],
])('%s is kept as %s', (text, kept) => {
  expect(redactSensitiveTaskText(text)).toBe(kept);
  expect(redactSensitiveTaskText(kept)).toBe(kept);
});
