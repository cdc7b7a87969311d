import type { Hosted, HostedArea } from '../area.ts';
import { type CommunityAutomations, createCommunityAutomations } from './community.ts';

export function create({ state, requireAccess, now }: Hosted): HostedArea<CommunityAutomations> {
  const { routes, review } = createCommunityAutomations(state, requireAccess, now);
  return { service: { review }, routes };
}
