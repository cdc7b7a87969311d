import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';

import { createChatModel } from './chat-model.ts';

const refuse = (status: number, message?: string) => (response: ServerResponse) => {
  response.statusCode = status;
  response.end(JSON.stringify({ error: { message } }));
};

test.each<[string, (response: ServerResponse) => unknown, string]>([
  ['is a website', (response) => response.end('<html>Welcome</html>'), 'Check its address, ORVAN_MODEL_URL.'],
  ['does not speak', (response) => response.destroy(), 'cannot be reached.'],
  [
    'breaks off',
    (response) => response.writeHead(200).write('{"choices":[', () => response.destroy()),
    'broke off in the middle of its answer.',
  ],
  ['is busy', refuse(503), 'refused with status 503. Try again in a moment.'],
  ['has its own reason', refuse(429, 'Your quota is used up.'), 'status 429. Your quota is used up.'],
  ['repeats a wrong key', refuse(401, 'Wrong key: secret'), 'status 401. Check its key, ORVAN_MODEL_KEY.'],
])('says what is wrong with a server that %s', async (_, answer, expected) => {
  const server = createServer((_request, response) => void answer(response));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const model = createChatModel({ url: `http://127.0.0.1:${port}`, name: 'small' });
  await expect(model([], new AbortController().signal)).rejects.toThrow(expected);
});
