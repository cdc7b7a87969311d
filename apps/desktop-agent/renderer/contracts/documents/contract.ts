import type { None } from '../pending.ts';

/** Attached files and the document library. */
export interface DocumentsContract {
  features: None;
}
