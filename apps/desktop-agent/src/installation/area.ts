import type { RuntimeArea } from '../area.ts';

export function create(): RuntimeArea {
  return {};
}
