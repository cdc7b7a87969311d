import type { CastingContract } from '../../contracts/casting/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const castingArea: BundleArea<CastingContract> = {
  features: {
    browserCast: stub,
    browserCastPanel: stub,
  },
};
