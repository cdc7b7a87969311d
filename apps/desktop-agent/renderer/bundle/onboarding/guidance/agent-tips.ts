// The tips of the agents that work on websites. A website lies above this page, so the host shows them in its card.
import type { PageMethods } from '#shared/contracts/host.ts';
import type { CookieCard } from '#shared/privacy/contract.ts';
import type { AgentTipId, GuidanceContext, TipId } from '../../../contracts/onboarding/guidance.ts';
import { brandText } from '../../core/brand-text.ts';
import { type GuidanceCounters, isAgentTip } from './guidance-counters.ts';

interface AgentTip {
  readonly title: string;
  readonly detail: string;
  readonly note: string;
  readonly action?: string;
  readonly agentId?: string;
}

const TIPS: Readonly<Record<AgentTipId, AgentTip>> = {
  cookies: {
    title: 'Let {{BRAND_NAME}} handle cookies',
    detail: 'Choose how the Cookie Agent handles banners, cookies and recognized trackers.',
    note: 'Review your preferences before turning it on.',
    action: 'Set preferences',
    agentId: 'orvanta.cookies',
  },
  writing: {
    title: 'A little help with your writing',
    detail: 'Fix grammar, rewrite or draft with AI Write.',
    note: 'Selected text is sent to AI only when you choose an action. Sensitive fields stay protected.',
    action: 'Explore AI Write',
    agentId: 'orvanta.grammar_writing',
  },
  'writing-tip': {
    title: 'AI Write is ready',
    detail:
      'Choose AI Write beside the text box to fix, rewrite or draft. You can undo a change immediately.',
    note: 'Text is sent only when you choose a writing action.',
  },
};
const DISMISS = 'guidance-dismiss';
const ANCHOR = 'browser-notification-permission';

/** A page as it is now: the tab and its address. */
export const keyOf = ({ pageId, pageUrl }: GuidanceContext) => `${pageId}:${pageUrl}`;

export function createAgentTipCards({
  host,
  counters,
  getContext,
  openAgent,
}: {
  readonly host: PageMethods;
  readonly counters: GuidanceCounters;
  readonly getContext: () => GuidanceContext;
  readonly openAgent: (agentId: string) => void;
}) {
  /** The page on which each tip has something to offer. */
  const eligible = new Map<AgentTipId, string>();
  /** Null while no card shows or is on its way. */
  let presented: { readonly tip: AgentTipId; readonly page: string; readonly pageId: string } | null = null;

  async function isAgentOn(tip: AgentTipId): Promise<boolean | undefined> {
    const asked = tip === 'cookies' ? host.getCookieControls?.() : host.getWritingAgent?.();
    return (await asked?.catch(() => undefined))?.enabled;
  }

  /** Hears that a website gives reason to introduce an agent. */
  async function signal(tip: 'cookies' | 'writing', pageId: string): Promise<void> {
    const before = getContext();
    if (before.kind !== 'web' || before.incognito || before.pageId !== pageId) return;
    const page = keyOf(before);
    const isOn = await isAgentOn(tip);
    if (isOn === undefined || keyOf(getContext()) !== page) return;
    if (!isOn) return void eligible.set(tip, page);
    const wasIntroduced = counters.hasIntroduced(tip);
    counters.markUsed(tip);
    eligible.delete(tip);
    if (tip === 'writing' && wasIntroduced) eligible.set('writing-tip', page);
  }

  async function present(tip: TipId | null): Promise<void> {
    const context = getContext();
    const page = keyOf(context);
    if (!isAgentTip(tip) || eligible.get(tip) !== page) return hide();
    if (presented?.tip === tip && presented.page === page) return;
    const mine = { tip, page, pageId: context.pageId };
    presented = mine;
    const giveUp = () => {
      if (presented === mine) presented = null;
    };

    const isOn = await isAgentOn(tip);
    if (presented !== mine) return;
    const now = getContext();
    if (keyOf(now) !== page || now.blocked || now.incognito) return hide();
    if (isOn === undefined || isOn !== (tip === 'writing-tip')) {
      if (isOn) counters.markUsed(tip);
      return giveUp();
    }
    const shown = await host
      .showCookieToast?.({ ...cardOf(tip), tabId: context.pageId, anchor: anchor() })
      .catch(() => undefined);
    if (!shown?.ok) giveUp();
    else if (presented === mine) counters.markIntroduced(tip);
  }

  function hide(): void {
    if (presented) host.hideCookieToast?.({ immediate: true }).catch(() => {});
    presented = null;
  }

  return Object.freeze({
    signal,
    present,
    eligibleOn: (context: GuidanceContext): AgentTipId[] =>
      [...eligible].filter(([, page]) => page === keyOf(context)).map(([tip]) => tip),
    act({ id, tabId }: { readonly id: string; readonly tabId: string }): void {
      if (!presented || presented.pageId !== tabId || presented.page !== keyOf(getContext())) return;
      const { tip } = presented;
      if (id === DISMISS) counters.dismiss(tip);
      else if (id === `learn-${tip}`) counters.markUsed(tip);
      else return;
      hide();
      const { agentId } = TIPS[tip];
      if (id !== DISMISS && agentId) openAgent(agentId);
    },
    dispose() {
      eligible.clear();
      hide();
    },
  });
}

function cardOf(tip: AgentTipId): CookieCard {
  const { title, detail, note, action } = TIPS[tip];
  return {
    title: brandText(title),
    detail,
    note,
    education: true,
    icon: tip === 'cookies' ? 'privacy' : 'writing',
    actions: action
      ? [
          { id: `learn-${tip}`, label: action, primary: true },
          { id: DISMISS, label: 'Not now' },
        ]
      : [{ id: DISMISS, label: 'Got it', primary: true }],
  };
}

function anchor() {
  const { right = 0, bottom = 0 } = document.getElementById(ANCHOR)?.getBoundingClientRect() ?? {};
  return { right, bottom };
}
