import type { WritingContract } from '../../contracts/writing/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const writingArea: BundleArea<WritingContract> = {
  features: {
    composerWriting: stub,
    writingAgentTask: stub,
  },
};
