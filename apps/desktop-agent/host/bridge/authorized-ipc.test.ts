import { describe, expect, it, vi } from 'vitest';
import { boundedIpcArgs } from './argument-bounds.ts';
import { createAuthorizedIpcRegistrar, type IpcChannel } from './authorized-ipc.ts';
import { createFakePages } from './testing/fake-pages.ts';

const nested = (levels: number): unknown => (levels === 0 ? 'core' : [nested(levels - 1)]);

describe('a channel', () => {
  it('serves only those its policy names, with arguments that pass its check', async () => {
    const pages = createFakePages();
    const rejected = vi.fn();
    const ipc = createAuthorizedIpcRegistrar(pages.shell.messages, rejected);
    const [friend, stranger] = [pages.open('http://a.example/'), pages.open('http://b.example/')];
    const policy = ({ view }: { readonly view: unknown }) => view === friend.view;
    const heard = vi.fn((_sender: unknown, value: unknown) => value);
    const validate = (args: readonly unknown[]) => args.length === 1;

    ipc.handle('orvan-test:request', policy, heard, { validate, deniedResult: 'denied' });
    ipc.on('orvan-test:notice', policy, heard, { validate });
    ipc.sync('orvan-test:question', policy, heard, { validate, deniedValue: 0, invalidValue: false });

    expect(await friend.request('orvan-test:request', 1)).toBe(1);
    expect(await friend.request('orvan-test:request')).toEqual({ ok: false, error: 'invalid_ipc_payload' });
    expect(await stranger.request('orvan-test:request', 1)).toBe('denied');
    expect(friend.ask('orvan-test:question', 2)).toBe(2);
    expect(friend.ask('orvan-test:question')).toBe(false);
    expect(stranger.ask('orvan-test:question', 2)).toBe(0);
    friend.send('orvan-test:notice', 3);
    friend.send('orvan-test:notice');
    stranger.send('orvan-test:notice', 3);

    expect(heard.mock.calls.map(([, value]) => value)).toEqual([1, 2, 3]);
    expect(rejected).toHaveBeenLastCalledWith({
      channel: 'orvan-test:notice',
      reason: 'unauthorized_sender',
    });

    rejected.mockClear();
    stranger.close();
    expect(stranger.ask('orvan-test:question', 2)).toBe(0);
    expect(rejected).not.toHaveBeenCalled();
  });

  it('is closed by a policy that fails or does not answer at once', async () => {
    const pages = createFakePages();
    const ipc = createAuthorizedIpcRegistrar(pages.shell.messages);
    const page = pages.open('http://a.example/');
    const later = (async () => true) as unknown as () => boolean;
    const broken = () => {
      throw new Error('No window.');
    };
    for (const policy of [later, broken]) {
      ipc.handle('orvan-test:request', policy, () => 'served');
      expect(await page.request('orvan-test:request')).toMatchObject({ error: 'unauthorized_ipc_sender' });
    }
  });

  it('cannot be opened under a foreign name', () => {
    const { messages } = createFakePages().shell;
    const open = () =>
      createAuthorizedIpcRegistrar(messages).handle(
        'test' as IpcChannel,
        () => true,
        () => {},
      );
    expect(open).toThrow('An Orvanta IPC channel is required.');
  });
});

it.each([
  ['four arguments', [1, 2, 3, 4], true],
  ['five arguments', [1, 2, 3, 4, 5], false],
  ['five nested lists', [nested(5)], true],
  ['six nested lists', [nested(6)], false],
  ['a text as long as allowed', ['x'.repeat(100_000)], true],
  ['a text one too long', ['x'.repeat(100_001)], false],
  ['bytes', [new Uint8Array()], false],
  ['a number that is none', [Number.NaN], false],
])('by default lets in %s: %#', (_name, args, bounded) => {
  expect(boundedIpcArgs(args)).toBe(bounded);
  expect(boundedIpcArgs(args, { maximumStringLength: 0 })).toBe(bounded);
});
