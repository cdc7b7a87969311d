import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { HostedReplyAt } from '../contracts/hosted-replies.ts';
import type { BrowsingInsightsAnswer } from './browsing-insights.ts';

export interface UsageContract extends AreaContract {
  methods: {
    getBrowsingActivityEnabled(): boolean | null;
    setBrowsingActivityEnabled(enabled: boolean): boolean;
    clearBrowsingActivity(): Done;
    getBrowsingInsights(options: {
      range: string;
      spaceKey?: string | null;
      siteLimit?: number;
    }): BrowsingInsightsAnswer;
  };
  routes: {
    'GET /api/usage/local': {
      result: Ok<{ usage: { month: string; taskCount: number; browserOpenCount: number } }>;
    };
    'POST /api/usage/browser-open': { body: Record<never, never>; result: Done };
    'POST /api/referrals/redeem': {
      body: { code: string };
      result: Done & { referral?: HostedReplyAt<'/usage/v1/referrals/redeem'> };
    };
  };
}
