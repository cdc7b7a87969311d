import type { UsageContract } from '../../contracts/usage/contract.ts';
import { type BundleArea, whenFirstShown } from '../core/bundle-area.tsx';
import { browsingInsights, ShownInsights, useIsActive } from './browsing-insights.tsx';

export const usageArea: BundleArea<UsageContract> = {
  features: { browsingInsights: () => browsingInsights },
  islands: { 'browsing-insights': whenFirstShown(ShownInsights, useIsActive) },
};
