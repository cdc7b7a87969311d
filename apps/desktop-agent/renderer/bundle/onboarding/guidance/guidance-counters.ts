// Decides which tip may show now, and remembers what the person has seen of each.
import { isOneOf, isRecord, membersOf } from '#shared/checks.ts';
import { AGENT_TIPS, FEATURE_TIPS } from '#shared/onboarding/guidance-state.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { AgentTipId, GuidanceContext, TipId } from '../../../contracts/onboarding/guidance.ts';

const STATE_KEY = 'orvan.contextualGuidance.v1';
const SESSION_KEY = 'orvan.contextualGuidance.session.v1';
/** How long a person is left in peace on a page before anything is introduced there. */
export const DWELL_MS = 8000;
const SNOOZE_MS = 7 * 24 * 60 * 60 * 1000;
const MOST_OPENS = 5;
const MOST_VISITS = 3;

interface TipState {
  readonly used?: boolean;
  readonly introduced?: boolean;
  readonly dismissals?: number;
  readonly snoozedUntil?: number;
}

/** Kept by the host, which merges what all windows write. */
type GuidanceState = {
  readonly websiteOpens?: number;
  readonly browsingVisits?: number;
} & { readonly [Tip in TipId]?: TipState };

/** Lost with the window. */
interface SessionState {
  readonly websitePages?: readonly string[];
  readonly browsed?: boolean;
  /** The one feature tip of this session. */
  readonly shown?: string;
}

export interface Moment extends GuidanceContext {
  /** When the person last typed or pressed something. */
  readonly lastActivity: number;
  /** The tips of agents that have something to offer on this page. */
  readonly eligibleAgentTips: readonly AgentTipId[];
}

type Store = Pick<Storage, 'getItem' | 'setItem'>;

export type GuidanceCounters = ReturnType<typeof createGuidanceCounters>;

export const isAgentTip = (tip: TipId | null): tip is AgentTipId => isOneOf(tip, AGENT_TIPS);

export function createGuidanceCounters(storage: Store, session: Store, now: () => number = Date.now) {
  let state: GuidanceState = {};
  let ofSession: SessionState = read(session, SESSION_KEY);
  let current: TipId | null = null;
  /** The page on screen, and since when it is looked at in peace. */
  let pageKey = '';
  let pageStart = 0;
  let shownOn = '';

  const reload = () => {
    state = { ...state, ...read(storage, STATE_KEY) };
  };

  function change(fields: GuidanceState): void {
    state = { ...state, ...fields };
    write(storage, STATE_KEY, state);
  }

  function changeTip(tip: TipId, fields: TipState): void {
    change({ [tip]: { ...state[tip], ...fields } });
  }

  function changeSession(fields: SessionState): void {
    ofSession = { ...ofSession, ...fields };
    write(session, SESSION_KEY, ofSession);
  }

  function mayShow(tip: TipId): boolean {
    const { used, introduced, dismissals = 0, snoozedUntil = 0 } = state[tip] ?? {};
    const isAgents = isAgentTip(tip);
    if (used || (isAgents && introduced && tip !== current)) return false;
    return dismissals < (isAgents ? 1 : 2) && snoozedUntil <= now();
  }

  function markUsed(tip: TipId): void {
    reload();
    if (state[tip]?.used) return;
    if (current === tip) current = null;
    changeTip(tip, { used: true });
  }

  function countBrowsing(moment: Moment): void {
    if (moment.incognito) return;
    if (moment.hasCustomSpaces) markUsed('spaces');
    const { websiteOpens = 0, browsingVisits = 0 } = state;
    if (websiteOpens < MOST_OPENS) {
      const counted = ofSession.websitePages ?? [];
      const fresh = moment.websitePageIds.filter((id) => !counted.includes(id)).slice(0, MOST_OPENS);
      if (fresh.length > 0) changeSession({ websitePages: [...counted, ...fresh].slice(0, MOST_OPENS) });
      const opens = Math.min(MOST_OPENS, Math.max(websiteOpens + fresh.length, moment.websiteTabs));
      if (opens !== websiteOpens) change({ websiteOpens: opens });
    }
    if (moment.browsing && !ofSession.browsed) {
      changeSession({ browsed: true });
      change({ browsingVisits: Math.min(MOST_VISITS, browsingVisits + 1) });
    }
  }

  function candidatesOf({ kind, eligibleAgentTips, askEligible, voiceEligible }: Moment): TipId[] {
    const { websiteOpens = 0, browsingVisits = 0 } = state;
    if (kind === 'home')
      return [
        ...(websiteOpens >= MOST_OPENS ? (['spaces'] as const) : []),
        ...(voiceEligible && browsingVisits >= MOST_VISITS ? (['voice'] as const) : []),
      ];
    const agents = eligibleAgentTips.filter((tip) => tip !== 'writing-tip' || state.writing?.introduced);
    return [...agents, ...(askEligible ? (['ask'] as const) : [])];
  }

  /** Gives the tip to show at this moment. */
  function evaluate(moment: Moment): TipId | null {
    reload();
    countBrowsing(moment);

    const key = `${moment.kind}:${moment.pageId}`;
    if (moment.blocked || moment.incognito || moment.kind === 'other' || key !== pageKey) {
      if (isAgentTip(current) && state[current]?.introduced) current = null;
      pageKey = key;
      pageStart = 0;
      shownOn = '';
      return null;
    }
    pageStart = Math.max(pageStart || now(), moment.lastActivity);
    const isCalm = now() - pageStart >= DWELL_MS;
    const candidates = candidatesOf(moment);
    const isOffered = (tip: TipId) => candidates.includes(tip) && mayShow(tip);

    const urgent = isCalm && AGENT_TIPS.find(isOffered);
    if (urgent) current = urgent;
    if (current) {
      if (!isOffered(current)) {
        current = null;
        return null;
      }
      if (shownOn !== key && !isCalm) return null;
      shownOn = key;
      return current;
    }
    if (ofSession.shown || !isCalm) return null;
    current = FEATURE_TIPS.find(isOffered) ?? null;
    if (!current) return null;
    shownOn = key;
    changeSession({ shown: current });
    return current;
  }

  /** Whether a tip may come or go there while nothing happens but time. */
  function isPending(moment: Moment): boolean {
    if (current) return true;
    if (moment.incognito || moment.kind === 'other') return false;
    return candidatesOf(moment).some((tip) => mayShow(tip) && (isAgentTip(tip) || !ofSession.shown));
  }

  return Object.freeze({
    evaluate,
    isPending,
    markUsed,
    markIntroduced(tip: TipId) {
      reload();
      changeTip(tip, { introduced: true });
    },
    hasIntroduced(tip: TipId): boolean {
      reload();
      return state[tip]?.introduced === true;
    },
    dismiss(tip: TipId) {
      reload();
      current = null;
      changeTip(tip, {
        dismissals: (state[tip]?.dismissals ?? 0) + 1,
        snoozedUntil: now() + SNOOZE_MS,
      });
    },
  });
}

function read<State>(storage: Store, key: string): Partial<State> {
  try {
    const found = parseJson(storage.getItem(key) || '{}');
    return (isRecord(found) ? membersOf(found) : {}) as Partial<State>;
  } catch {
    return {};
  }
}

/** Writes into a storage that may be full. A tip that comes once more does no harm. */
function write(storage: Store, key: string, value: object): void {
  try {
    storage.setItem(key, JSON.stringify(value));
  } catch {}
}
