import type { System } from '#shell/types/index.ts';

const system: Pick<System, 'online'> = { online: true };

/** Parts of the desktop that the shell doesn't reach yet. Whoever asks one of them hears so. */
export const absentDesktop = Object.freeze({ system });
