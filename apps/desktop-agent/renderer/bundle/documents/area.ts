import type { DocumentsContract } from '../../contracts/documents/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { DocumentsPage } from './document-library.tsx';

export const documentsArea: BundleArea<DocumentsContract> = {
  features: {},
  islands: { 'document-library': DocumentsPage },
};
