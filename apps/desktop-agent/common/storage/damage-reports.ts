import { EventEmitter } from 'node:events';

import type { PersonalData } from '#shared/damaged-data.ts';

const reports = new EventEmitter<{ damaged: [data: PersonalData] }>();

/** Stores call this when they had to set aside what the person will miss. */
export function reportDamage(data: PersonalData): void {
  reports.emit('damaged', data);
}

/** Of every store in this process. */
export function onDamage(listener: (data: PersonalData) => void): void {
  reports.on('damaged', listener);
}
