import { expect, test } from 'vitest';

import { isSecureWebOrigin, webOriginFromValue } from './web-origin.ts';

test.each([
  ['https://example.com/path', true, 'https://example.com'],
  ['http://localhost:5183/', true, 'http://localhost:5183'],
  ['http://[::1]/', true, 'http://[::1]'],
  ['http://192.168.1.2/', false, 'http://192.168.1.2'],
  ['http://localhost.example.com/', false, 'http://localhost.example.com'],
  ['example.com', false, ''],
])('%s', (address, secure, origin) => {
  expect(isSecureWebOrigin(address)).toBe(secure);
  expect(webOriginFromValue(address)).toBe(origin);
});
