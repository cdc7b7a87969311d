import type { HostedArea } from '../area.ts';

export function create(): HostedArea {
  return {};
}
