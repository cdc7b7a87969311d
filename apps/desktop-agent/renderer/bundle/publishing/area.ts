import type { PublishingContract } from '../../contracts/publishing/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';

export const publishingArea: BundleArea<PublishingContract> = { features: {} };
