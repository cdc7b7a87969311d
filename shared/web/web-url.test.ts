import { expect, test } from 'vitest';
import { isSecureWebOrigin } from './web-url.ts';

test.each([
  ['https://example.com/path', true],
  ['http://localhost:5183/', true],
  ['http://[::1]/', true],
  ['http://192.168.1.2/', false],
  ['http://localhost.example.com/', false],
  ['example.com', false],
])('%s counts as secure: %s', (address, secure) => {
  expect(isSecureWebOrigin(address)).toBe(secure);
});
