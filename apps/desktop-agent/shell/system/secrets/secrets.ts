import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { Decrypted, Failure, Outcome, Secrets } from '../../types/index.ts';
import { KEY_BYTES, type KeyKeeper } from './key-keeper.ts';

const CIPHER = 'aes-256-gcm';
const MARK_BYTES = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const TEXT_START = MARK_BYTES + NONCE_BYTES + TAG_BYTES;

/** Seals with the first keeper that is there, and opens what any of them has sealed. */
export function createSecrets(keepers: readonly KeyKeeper[]): Omit<Secrets, 'unasked'> {
  const keys = new Map<KeyKeeper, Promise<Outcome<Buffer>>>();

  async function current(): Promise<KeyKeeper | undefined> {
    for (const keeper of keepers) if (keys.has(keeper) || (await keeper.isThere())) return keeper;
    return undefined;
  }

  /** The key of a keeper, asked for once while it works, so that the person is not asked again for every secret. */
  function keyOf(keeper: KeyKeeper): Promise<Outcome<Buffer>> {
    const known = keys.get(keeper);
    if (known) return known;
    const asked = readOrMake(keeper);
    keys.set(keeper, asked);
    void asked.then(({ ok }) => {
      if (!ok) keys.delete(keeper);
    });
    return asked;
  }

  return Object.freeze({
    backend: async () => (await current())?.backend ?? 'none',

    async encrypt(text: string): Promise<Outcome<Uint8Array>> {
      const keeper = await current();
      if (!keeper) return failure('unavailable', 'This computer has no place for secrets.');
      const key = await keyOf(keeper);
      return key.ok ? { ok: true, value: seal(text, keeper.mark, key.value) } : key;
    },

    async decrypt(sealed: Uint8Array): Promise<Outcome<Decrypted>> {
      const keeper = keepers.find(({ mark }) => mark === sealed[0]);
      if (!keeper) return failure('unavailable', 'The place that keeps the key of this secret is not there.');
      const key = await keyOf(keeper);
      if (!key.ok) return key;
      const text = open(sealed, key.value);
      if (text === undefined)
        return failure('gone', 'The secret is damaged, or was sealed with a key that is gone.');
      return { ok: true, value: { text, reencrypt: keeper !== (await current()) } };
    },
  });
}

async function readOrMake(keeper: KeyKeeper): Promise<Outcome<Buffer>> {
  const found = await keeper.read();
  if (!found.ok || found.value) return found as Outcome<Buffer>;
  const kept = await keeper.keep(randomBytes(KEY_BYTES));
  if (!kept.ok) return kept;
  const made = await keeper.read();
  if (!made.ok) return made;
  return made.value ? { ok: true, value: made.value } : failure('failed', 'The key was not kept.');
}

function seal(text: string, mark: number, key: Buffer): Uint8Array {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce);
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([Buffer.from([mark]), nonce, cipher.getAuthTag(), body]);
}

function open(sealed: Uint8Array, key: Buffer): string | undefined {
  try {
    const nonce = sealed.subarray(MARK_BYTES, MARK_BYTES + NONCE_BYTES);
    const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES });
    decipher.setAuthTag(sealed.subarray(MARK_BYTES + NONCE_BYTES, TEXT_START));
    return Buffer.concat([decipher.update(sealed.subarray(TEXT_START)), decipher.final()]).toString('utf8');
  } catch {
    return undefined;
  }
}

function failure(code: Failure['code'], message: string): Failure {
  return { ok: false, code, message };
}
