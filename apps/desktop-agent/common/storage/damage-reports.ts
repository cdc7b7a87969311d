import { EventEmitter } from 'node:events';
import { renameSync } from 'node:fs';

import type { PersonalData } from '#shared/damaged-data.ts';

const reports = new EventEmitter<{ damaged: [data: PersonalData] }>();

/** Stores call this when they had to set aside what the person will miss. */
export function reportDamage(data: PersonalData): void {
  reports.emit('damaged', data);
}

/** Moves a damaged file out of the way of the next one. What it held is named only where the person will miss it. */
export function setAsideSync(file: string, holds: PersonalData | null): void {
  renameSync(file, `${file}.corrupt-${Date.now()}`);
  if (holds) reportDamage(holds);
}

/** Of every store in this process. */
export function onDamage(listener: (data: PersonalData) => void): void {
  reports.on('damaged', listener);
}
