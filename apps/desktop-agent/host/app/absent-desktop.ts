import type { Failure, Partitions, Secrets, System } from '#shell/types/index.ts';

const unavailable: Failure = Object.freeze({
  ok: false,
  code: 'unavailable',
  message: 'The desktop shell cannot do this yet.',
});

const partitions: Partitions = {
  get() {
    throw new Error(unavailable.message);
  },
};
const secrets: Secrets = {
  backend: async () => 'none',
  encrypt: async () => unavailable,
  decrypt: async () => unavailable,
};
const system: Pick<System, 'online'> = { online: true };

/** Parts of the desktop that the shell doesn't reach yet. Whoever asks one of them hears so. */
export const absentDesktop = Object.freeze({ partitions, secrets, system });
