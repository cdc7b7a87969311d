import type { FailureCode, Secrets } from '#shell/types/index.ts';

/** Protected storage for tests: hides texts well enough to notice when one lies about in the clear. */
export interface FakeSecrets extends Secrets {
  /** Every operation fails with this while it is set. */
  failure: FailureCode | undefined;
  /** Raised by a test to make everything sealed before it old. */
  key: number;
  /** The keys that are gone, so that nobody can open what they have sealed. */
  readonly lost: Set<number>;
  /** How often the person might have been asked. */
  uses: number;
}

export function createFakeSecrets(): FakeSecrets {
  const fake: FakeSecrets = {
    failure: undefined,
    key: 1,
    lost: new Set(),
    uses: 0,
    backend: async () => 'key-file',
    encrypt: async (text) => attempt(() => Uint8Array.of(fake.key, ...Buffer.from(text).map(hide))),
    decrypt: async ([key = 0, ...hidden]) =>
      fake.lost.has(key)
        ? { ok: false, code: 'gone', message: 'Its key is gone.' }
        : attempt(() => ({
            text: Buffer.from(hidden.map(hide)).toString(),
            reencrypt: key !== fake.key,
          })),
    unasked: {
      encrypt: async (text) => ({ ok: true, value: Uint8Array.of(0, ...Buffer.from(text).map(hide)) }),
      decrypt: async ([key, ...hidden]) =>
        key === 0
          ? { ok: true, value: { text: Buffer.from(hidden.map(hide)).toString(), reencrypt: false } }
          : { ok: false, code: 'unavailable', message: 'It was sealed with another key.' },
    },
  };

  function attempt<Value>(operation: () => Value) {
    fake.uses += 1;
    if (fake.failure) return { ok: false, code: fake.failure, message: `Storage ${fake.failure}.` } as const;
    return { ok: true, value: operation() } as const;
  }

  return fake;
}

function hide(byte: number): number {
  return byte ^ 0x5a;
}
