import { EventEmitter } from 'node:events';
import { renameSync } from 'node:fs';

import type { PersonalData } from '#shared/damaged-data.ts';
import { takeCopy } from './second-copy.ts';

const reports = new EventEmitter<{ damaged: [data: PersonalData] }>();

/** Stores call this when they had to set aside what the person will miss. */
export function reportDamage(data: PersonalData): void {
  reports.emit('damaged', data);
}

/**
 * Moves a damaged file out of the way of the next one. True when its copy has taken its place, and is to be read
 * instead. Otherwise what it held is named, where the person will miss it.
 */
export function setAsideSync(file: string, holds: PersonalData | null): boolean {
  renameSync(file, `${file}.corrupt-${Date.now()}`);
  if (takeCopy(file)) return true;
  if (holds) reportDamage(holds);
  return false;
}

/** Hears of damaged files of every store in this process. */
export function onDamage(listener: (data: PersonalData) => void): void {
  reports.on('damaged', listener);
}
