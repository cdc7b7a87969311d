import type { HostArea } from '../area.ts';

export function create(): HostArea {
  return {};
}
