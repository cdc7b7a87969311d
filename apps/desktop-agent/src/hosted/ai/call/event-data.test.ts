import { expect, test } from 'vitest';

import { readEventData } from './event-data.ts';

/** Sends the text in pieces of so many bytes. */
function send(text: string, size: number): ReadableStream<Uint8Array> {
  const bytes = Buffer.from(text);
  return new ReadableStream({
    start(controller) {
      for (let at = 0; at < bytes.length; at += size) controller.enqueue(bytes.subarray(at, at + size));
      controller.close();
    },
  });
}

async function read(stream: ReadableStream<Uint8Array>): Promise<string[]> {
  const events: string[] = [];
  for await (const data of readEventData(stream)) events.push(data);
  return events;
}

test.each([
  ['plain', 'data: {"a":1}\n\ndata:{"b":"é😀"}\n\n', ['{"a":1}', '{"b":"é😀"}']],
  ['with CR LF', 'data: 1\r\n\r\ndata: 2\r\n\r\n', ['1', '2']],
  ['over several lines', 'id: 7\ndata: {"a":\ndata: 1}\nretry: 5\n\n', ['{"a":\n1}']],
  ['without data', ': still here\n\nevent: ping\n\ndata: 1\n\n', ['1']],
  ['with blank lines to spare', '\n\ndata: 1\n\n\n\n\ndata: 2\n\n\n', ['1', '2']],
])('reads events %s, wherever they are cut', async (_, text, expected) => {
  for (const size of [1, 2, 3, 5, text.length]) expect(await read(send(text, size))).toEqual(expected);
});

test.each(['data: 1\n\ndata: 2\n', 'data: 1', 'data: 1\n\nid: 2\r\n'])(
  'an event without its end is no event: %j',
  async (text) => {
    for (const size of [1, text.length]) {
      await expect(read(send(text, size))).rejects.toThrow('AI operation ended without a complete result.');
    }
  },
);

test('an event may not grow without end, and its sender is let go', async () => {
  let isCancelled = false;
  const endless = new ReadableStream<Uint8Array>({
    pull: (controller) => controller.enqueue(Buffer.alloc(1024 * 1024, 'x')),
    cancel() {
      isCancelled = true;
    },
  });
  await expect(read(endless)).rejects.toThrow('AI operation event exceeds its limit.');
  expect(isCancelled).toBe(true);
});
