import type { PageToolsContract } from '../../contracts/page-tools/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const pageToolsArea: BundleArea<PageToolsContract> = {
  features: {
    browserLibrary: stub,
  },
};
