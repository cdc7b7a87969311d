import type { Hosted, HostedArea } from '../area.ts';
import { analyticsRoutes, emptyAnalytics } from './analytics.ts';
import { billingRoutes } from './billing.ts';
import type { BilledTask, Usage } from './contract.ts';
import { referralRoutes } from './referrals.ts';
import { taskUsageRoutes } from './task-usage.ts';

export function create({ state, accounts, requireAccess, now }: Hosted): HostedArea<Usage> {
  const billedTasks = state.section('billing', (): BilledTask[] => []);
  return {
    service: { billedTasks },
    routes: {
      ...billingRoutes(billedTasks, accounts, requireAccess, now),
      ...taskUsageRoutes(requireAccess),
      ...referralRoutes(accounts, requireAccess),
      ...analyticsRoutes(state.section('analytics', emptyAnalytics), requireAccess),
    },
  };
}
