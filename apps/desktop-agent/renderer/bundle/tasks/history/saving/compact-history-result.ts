const MOST_ITEMS = 100;
const DEPTH = 3;
const FULL_DEPTH = 6;
/**
 * How deep proposals are kept. What connected apps take may lie at any depth, and one that has lost a part
 * can't be approved.
 */
const PROPOSAL_DEPTH = Number.POSITIVE_INFINITY;
/**
 * Members that are kept with more of their details: what a task goes on with, or shows in a form of its own.
 */
const KEPT_IN_FULL = [
  'permission',
  'jobSearchState',
  'agentBrief',
  'movieRecommendations',
  'browserActionTrace',
  'mcpConnectionState',
  'accessGuide',
  'connectionSetup',
  'nativeSetup',
  'codexRepository',
  'codexHandoff',
  // Whom a sent invitation names.
  'attendees',
  // What an automation's run waits for, and whether one that failed may be tried again.
  'pending',
  'failure',
];

/** The value without what lies too deep in it, and with only the first of very many. */
export function compactHistoryResult(value: unknown, depth = 0, limit = DEPTH): unknown {
  if (value === null || ['string', 'number', 'boolean'].includes(typeof value)) return value;
  if (typeof value !== 'object' || depth >= limit) return undefined;
  if (Array.isArray(value)) {
    return value
      .slice(0, MOST_ITEMS)
      .map((item) => compactHistoryResult(item, depth + 1, limit))
      .filter((item) => item !== undefined);
  }
  const members = Object.entries(value)
    .slice(0, MOST_ITEMS)
    .map(([name, member]) => {
      return [name, compactHistoryResult(member, depth + 1, limitWithin(name, limit))];
    });
  return Object.fromEntries(members.filter(([, member]) => member !== undefined));
}

function limitWithin(name: string, limit: number): number {
  if (name === 'approvalPreview') return PROPOSAL_DEPTH;
  return KEPT_IN_FULL.includes(name) ? Math.max(limit, FULL_DEPTH) : limit;
}
