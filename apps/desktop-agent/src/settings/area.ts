import type { RuntimeArea } from '../area.ts';
import { createAccountAccessRouteHandler } from './account-access-routes.ts';
import { createAccountRoutes, createAccountSessionRoutes, createReferralRoutes } from './account-routes.ts';
import { createBrowserRewardRouteHandler } from './browser-reward-routes.ts';

export function create(): RuntimeArea {
  return {
    routes: [
      { step: 25, name: 'browserReward', create: createBrowserRewardRouteHandler },
      { step: 26, name: 'account', create: createAccountRoutes },
      { step: 27, name: 'accountAccess', create: createAccountAccessRouteHandler },
      { step: 28, name: 'accountSessions', create: createAccountSessionRoutes },
      { step: 28, name: 'referrals', create: createReferralRoutes },
    ],
  };
}
