import { isPlainRecord } from '../bridge/bounded-value.ts';
import { parseJson } from '../parse-json.ts';

const COUNTERS = { websiteOpens: 5, browsingVisits: 3 };

/** Features that are introduced one at a time, the more urgent first. */
export const FEATURE_TIPS = ['ask', 'spaces', 'voice'] as const;
/** Agents that are introduced one at a time, the more urgent first, in a card of the host's. */
export const AGENT_TIPS = ['writing-tip', 'writing', 'cookies'] as const;

const MAXIMUM_DISMISSALS = 2;

/** What is stored for a page's state of the hints; undefined refuses one that is no record. */
export function grownGuidance(text: string, stored: string | null): string | undefined {
  try {
    return mergeGuidanceState(stored ?? '', text);
  } catch {
    return undefined;
  }
}

/**
 * Progress of the hints as every window has seen it. It only grows, so a window with an older state never brings a
 * hint back. Throws when the incoming text is no record.
 */
function mergeGuidanceState(previous: string, incoming: string): string {
  const stored = recordOf(parseJson(previous));
  const added = parseJson(incoming || '{}');
  if (!isPlainRecord(added)) throw new Error('Invalid guidance state');

  const merged: Record<string, unknown> = {};
  for (const [name, most] of Object.entries(COUNTERS)) {
    merged[name] = Math.min(most, larger(stored[name], added[name]));
  }
  for (const hint of [...FEATURE_TIPS, ...AGENT_TIPS]) {
    const [before, now] = [stored[hint], added[hint]];
    if (isPlainRecord(before) || isPlainRecord(now)) merged[hint] = mergeHint(before, now);
  }
  return JSON.stringify(merged);
}

function mergeHint(before: unknown, now: unknown): object {
  const a = recordOf(before);
  const b = recordOf(now);
  return {
    used: a.used === true || b.used === true,
    introduced: a.introduced === true || b.introduced === true,
    dismissals: Math.min(MAXIMUM_DISMISSALS, larger(a.dismissals, b.dismissals)),
    snoozedUntil: larger(a.snoozedUntil, b.snoozedUntil),
  };
}

function larger(a: unknown, b: unknown): number {
  return Math.max(countOf(a), countOf(b));
}

function countOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.floor(value) : 0;
}

function recordOf(value: unknown): Record<string, unknown> {
  return isPlainRecord(value) ? value : {};
}
