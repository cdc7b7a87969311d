import type { Hosted, HostedArea } from '../area.ts';
import type { HostedDownloads } from './contract.ts';
import { createReleaseFeed } from './release-feed.ts';

export function create({ signer }: Hosted): HostedArea<HostedDownloads> {
  const feed = createReleaseFeed(signer);
  return {
    service: { publishDownloads: feed.publishDownloads },
    routes: { 'GET /updates/*': feed.answer },
  };
}
