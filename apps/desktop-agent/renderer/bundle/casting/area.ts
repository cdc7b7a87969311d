/*
 * Offers the cast button's factory under the feature name browserCast, typed by the casting
 * contract.
 */
import type { CastingContract } from '../../contracts/casting/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { createCastButton } from './cast-button.tsx';

export const castingArea: BundleArea<CastingContract> = {
  features: { browserCast: createCastButton },
};
