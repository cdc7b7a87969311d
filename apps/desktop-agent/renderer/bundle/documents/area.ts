import type { DocumentsContract } from '../../contracts/documents/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';

export const documentsArea: BundleArea<DocumentsContract> = {
  features: {},
};
