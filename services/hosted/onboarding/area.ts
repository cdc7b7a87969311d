import { membersOf } from '#shared/checks.ts';
import { isOnboardingDiscoverySource } from '#shared/text/onboarding-discovery-sources.ts';
import type { Hosted, HostedArea } from '../area.ts';
import { accept, refuseRequest } from '../http/replies.ts';

export function create({ state, requireAccess }: Hosted): HostedArea {
  /** How each account's holder heard of the product; the last answer counts. */
  const answers = state.section('discoverySources', (): Record<string, string> => ({}));
  return {
    routes: {
      'POST /auth/v1/analytics/discovery-source': requireAccess(({ body }, { accountId }) => {
        const { source, selectedAt } = membersOf(body);
        if (!isOnboardingDiscoverySource(source) || Number.isNaN(Date.parse(String(selectedAt))))
          return refuseRequest('Choose a supported discovery source.');
        answers[accountId] = source;
        return accept({ synced: true });
      }),
    },
  };
}
