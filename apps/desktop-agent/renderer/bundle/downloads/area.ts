import type { DownloadsContract } from '../../contracts/downloads/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const downloadsArea: BundleArea<DownloadsContract> = {
  features: {
    browserDownloads: stub,
  },
};
