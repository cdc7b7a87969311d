import type { JsonRecord } from '../checks.ts';
import type { AreaContract } from '../contracts/area-contract.ts';
import type { BrowserActionTraceEntry } from '../tasks/browser-action-trace.ts';
import type { BrowserStage } from '../tasks/browser-progress.ts';
import type { SandboxBrowserPlan } from './plan.ts';
import type {
  BrowserFailureStage,
  BrowserJournalEntry,
  BrowserVerification,
  CollectedResult,
  SiteDiscoveryState,
} from './task.ts';

/** The event `execution`: an agent is working on this page. */
export interface BrowserExecutionMessage {
  /** The page's id; it may be one that no strip lists. */
  readonly id: string;
  readonly url: string;
  readonly title: string;
  /** As the runtime tells it; null without any. */
  readonly progress: unknown;
  readonly taskId: string;
  readonly turnId: string;
  readonly surfaceId: string;
  readonly incognito: boolean;
}

export interface BrowserContract extends AreaContract {
  events: {
    execution: BrowserExecutionMessage;
  };
  task: {
    /** Pages of a form were sent before it had to wait. */
    isPartlySent?: boolean;
  };
  execution: {
    /** The page is to be shown in a tab of the user's. */
    browserHandoff?: { type?: 'review'; autoOpen?: boolean };
    browserActionTrace?: BrowserActionTraceEntry[];
    /** The steps that run once they are approved. */
    sandboxPlan?: { ok?: boolean; source?: string; data?: SandboxBrowserPlan } | null;
    /** The journal: what was done on the page, in order. */
    trace?: BrowserJournalEntry[];
    verification?: BrowserVerification;
    /** What a page showed for each question of a research. */
    researchResults?: { question: string; observedText: string; answer?: string; url?: string }[];
    collectedResults?: CollectedResult[];
    /** Some action succeeded before the task stopped. */
    partialProgress?: boolean;
    failureStage?: BrowserFailureStage;
    /** In milliseconds. */
    browserStageTimings?: Partial<Record<BrowserStage, number>>;
    /** What the page still owes before the task can go on. */
    waitingFor?: 'browser_viewport' | 'browser_page_inspection';
    nativeSiteDiscovery?: { state: SiteDiscoveryState; resultCardinality: string };
    nativeSiteDiscoveryState?: SiteDiscoveryState;
    /** The task may go on at the website. */
    browserFallbackAvailable?: boolean;
    browserDestination?: {
      requestedUrl?: string | null;
      observedUrl?: string | null;
      service?: string | null;
    };
    preserveCurrentPage?: boolean;
    /** With `needsLogin`: on which sites a finished sign-in may end. On any other the person does something else. */
    signInSites?: readonly string[];
    extraction?: {
      readonly ok?: unknown;
      readonly data?: unknown;
      readonly error?: unknown;
      readonly source?: unknown;
      readonly method?: string;
      readonly accountCount?: number;
    };
    cache?: JsonRecord;
    playback?: { started?: boolean; engaged?: boolean; strategy?: string; reason?: string | null };
  };
}
