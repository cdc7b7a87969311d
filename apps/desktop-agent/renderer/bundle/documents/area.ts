import type { BundleArea } from '../core/bundle-area.tsx';
import { DocumentsPage } from './document-library.tsx';

export const documentsArea: BundleArea = {
  islands: { 'document-library': DocumentsPage },
};
