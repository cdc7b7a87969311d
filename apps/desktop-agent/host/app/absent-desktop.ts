import type { Partitions, System } from '#shell/types/index.ts';

const partitions: Partitions = {
  get() {
    throw new Error('The desktop shell cannot do this yet.');
  },
};
const system: Pick<System, 'online'> = { online: true };

/** Parts of the desktop that the shell doesn't reach yet. Whoever asks one of them hears so. */
export const absentDesktop = Object.freeze({ partitions, system });
