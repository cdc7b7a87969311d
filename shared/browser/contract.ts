import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';
import type { BrowserActionTraceEntry } from '../tasks/browser-action-trace.ts';

export interface BrowserContract extends AreaContract {
  execution: {
    /** The page is to be shown in a tab of the user's. */
    browserHandoff?: { autoOpen?: boolean };
    browserActionTrace?: BrowserActionTraceEntry[];
    /** The steps that run once they are approved. */
    sandboxPlan?: { data?: JsonRecord } | null;
    /** The task may go on at the website. */
    browserFallbackAvailable?: boolean;
    browserDestination?: {
      requestedUrl?: string | null;
      observedUrl?: string | null;
      service?: string | null;
    };
    preserveCurrentPage?: boolean;
    extraction?: JsonRecord;
    cache?: JsonRecord;
    playback?: { started?: boolean; engaged?: boolean };
  };
}
