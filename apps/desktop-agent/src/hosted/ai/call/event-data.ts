const LONGEST_EVENT = 32 * 1024 * 1024;

/**
 * The data of each server-sent event. A chunk may end anywhere, even inside a character or a line end. What is
 * left without a closing blank line is no event: its sender was cut off.
 */
export async function* readEventData(body: ReadableStream<Uint8Array> | null): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let pending = '';
  /** The end of the last line, which may turn out to be a blank one with what comes next. */
  let lineEnd = '';

  for await (const chunk of body ?? []) {
    const text = (lineEnd + decoder.decode(chunk, { stream: true })).replaceAll('\r\n', '\n');
    if (pending.length + text.length > LONGEST_EVENT)
      throw new Error('AI operation event exceeds its limit.');
    lineEnd = /(?:(?<!\n)\n)?\r?$/.exec(text)![0];
    // Only what is new is searched: a picture comes in hundreds of chunks.
    const [first = '', ...others] = text.slice(0, text.length - lineEnd.length).split('\n\n');
    const events = [pending + first, ...others];
    pending = events.pop()!;
    for (const event of events) {
      const data = dataOf(event);
      if (data) yield data;
    }
  }
  if ((pending + decoder.decode()).trim()) throw incompleteOperation();
}

export function incompleteOperation(): Error {
  return new Error('AI operation ended without a complete result.');
}

function dataOf(event: string): string {
  const lines = event.split('\n').filter((line) => line.startsWith('data:'));
  return lines.map((line) => line.slice('data:'.length).trim()).join('\n');
}
