import type { RuntimeArea } from '../area.ts';
import { noDynamicPrograms } from './dynamic-programs.ts';

export function create(): RuntimeArea {
  return { turn: { dynamicPrograms: noDynamicPrograms } };
}
