import { expect, test } from 'vitest';
import { cleanText } from './devtools-context.ts';

test.each([
  ['token=abc; more', 'token=[redacted]; more'],
  ['refresh_token=abc', 'refresh_token=[redacted]'],
  ['Cookie: a=1; session=2\nnext', 'Cookie=[redacted]\nnext'],
  ['{"password":"two words","name":"x"}', '{"password=[redacted],"name":"x"}'],
  ['Authorization: Bearer abc.def', 'Authorization=[redacted]'],
  ['sent eyJhbGciOiJIUzI1.abcdefghij.abcdefghij', 'sent [token redacted]'],
  ['at https://me:pw@a.test/path?key=1#x', 'at https://a.test/path'],
])('%j reaches the AI as %j', (text, clean) => {
  expect(cleanText(text)).toBe(clean);
});
