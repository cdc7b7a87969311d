import { listOf, membersOf } from '../checks.ts';

/** A browser action as it may be shown: never its arguments, never what approved it. */
export type BrowserStepStatus =
  | 'planned'
  | 'executing'
  | 'executed'
  | 'verified'
  | 'unverified'
  | 'failed'
  | 'blocked'
  | 'rejected'
  | 'replanned'
  | 'awaiting_approval';

export interface BrowserActionTraceEntry {
  tool: string;
  description?: string;
  effect?: string;
  status?: BrowserStepStatus;
  targets?: string;
  review?: string;
  error?: string;
  durationMs?: number;
}

const MOST_ENTRIES = 80;
const LONGEST_TEXT = 500;
const TEXTS = ['tool', 'description', 'effect', 'status', 'targets', 'review', 'error'] as const;

/** The last actions of a task, oldest first. */
export function browserActionTrace(value: unknown): BrowserActionTraceEntry[] {
  return listOf(value).slice(-MOST_ENTRIES).map(toEntry).filter(namesTool);
}

function toEntry(value: unknown): Partial<BrowserActionTraceEntry> {
  const members = membersOf(value);
  const entry: Partial<BrowserActionTraceEntry> = {};
  for (const name of TEXTS) {
    const text = members[name];
    // A status of another version stays as it was saved.
    if (typeof text === 'string') Object.assign(entry, { [name]: text.slice(0, LONGEST_TEXT) });
  }
  const { durationMs } = members;
  if (typeof durationMs === 'number' && Number.isFinite(durationMs)) {
    entry.durationMs = Math.max(0, durationMs);
  }
  return entry;
}

function namesTool(entry: Partial<BrowserActionTraceEntry>): entry is BrowserActionTraceEntry {
  return Boolean(entry.tool);
}
