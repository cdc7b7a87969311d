import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface UsageContract extends AreaContract {
  routes: {
    'POST /api/analytics/home-active': { result: Done };
  };
}
