import type { UsageContract } from '../../contracts/usage/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const usageArea: BundleArea<UsageContract> = {
  features: {
    browsingInsights: stub,
  },
};
