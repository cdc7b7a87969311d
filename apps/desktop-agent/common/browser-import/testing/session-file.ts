/** One entry of a Chromium session file: its kind, then numbers or the payload itself. */
export type SessionCommand = readonly [id: number, ...payload: readonly number[]] | readonly [number, Buffer];

export function sessionFile(commands: readonly SessionCommand[], version = 1): Buffer {
  const header = Buffer.from('SNSS\0\0\0\0');
  header.writeInt32LE(version, 4);
  return Buffer.concat([header, ...commands.map(writeCommand)]);
}

function writeCommand([id, ...payload]: SessionCommand): Buffer {
  const bytes = Buffer.concat(payload.map((part) => (typeof part === 'number' ? number(part) : part)));
  const head = Buffer.from([0, 0, id]);
  head.writeUInt16LE(bytes.length + 1);
  return Buffer.concat([head, bytes]);
}

/** The command by which a tab shows a page at a place of its history. */
export function navigation(tab: number, index: number, url: string, title = ''): SessionCommand {
  const content = Buffer.concat([
    number(tab),
    number(index),
    text(Buffer.from(url), url.length),
    text(Buffer.from(title, 'utf16le'), title.length),
  ]);
  return [6, Buffer.concat([number(content.length), content])];
}

function text(bytes: Buffer, length: number): Buffer {
  return Buffer.concat([number(length), bytes, Buffer.alloc(-bytes.length & 3)]);
}

function number(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeInt32LE(value);
  return bytes;
}
