import { isOneOf } from '#shared/checks.ts';
import type { CookieSitesAnswer, CookieSitesQuestion } from '#shared/privacy/contract.ts';
import { CONSENT_ANSWERS, SITE_ANSWERS, type SiteAnswer } from '#shared/privacy/cookie-settings.ts';

const RETRY_MS = 60_000;
const LONGEST_TITLE = 300;
const SITE_ID = 'site';

/** With `off` the person wants the banner left open; `none` when their words don't say. */
type Verdict = SiteAnswer | 'off' | 'none';

export type SiteClassifier = (question: CookieSitesQuestion) => Promise<CookieSitesAnswer | null>;

/** What the person's own words about cookies say of each site. Only the hosted service interprets them. */
export interface PolicyVerdicts {
  /** Undefined when nobody has asked yet, or nothing was decided. */
  known(host: string): SiteAnswer | undefined;
  ask(policy: string, host: string, title: string): Promise<Verdict>;
  /** The policy has changed. */
  forget(): void;
}

export function createPolicyVerdicts({
  classifySites = async () => null,
  onVerdict,
  now = Date.now,
}: {
  readonly classifySites?: SiteClassifier;
  /** What is known about a site has changed. */
  readonly onVerdict?: () => void;
  readonly now?: () => number;
}): PolicyVerdicts {
  let verdicts = new Map<string, Verdict>();
  let asked = new Map<string, Promise<Verdict>>();
  let retryAfter = new Map<string, number>();

  async function ask(policy: string, host: string, title: string): Promise<Verdict> {
    const verdict = verdicts.get(host);
    if (verdict) return verdict;
    if (now() < (retryAfter.get(host) ?? 0)) return 'none';
    const question = asked.get(host) ?? classify(policy, host, title);
    asked.set(host, question);
    return question;
  }

  async function classify(policy: string, host: string, title: string): Promise<Verdict> {
    // Those of this policy: another one starts with maps of its own.
    const own = { verdicts, asked, retryAfter };
    const site = { id: SITE_ID, host, ...(title && { title: title.slice(0, LONGEST_TITLE) }) };
    const answer = await classifySites({ policy, sites: [site] }).catch(() => null);
    own.asked.delete(host);
    const decision = answer?.sites?.find(({ id }) => id === SITE_ID)?.decision;
    if (isOneOf(decision, [...CONSENT_ANSWERS, 'none'] as const)) {
      own.verdicts.set(host, decision);
      onVerdict?.();
      return decision;
    }
    own.retryAfter.set(host, now() + RETRY_MS);
    return 'none';
  }

  return Object.freeze({
    known(host) {
      const verdict = verdicts.get(host);
      return isOneOf(verdict, SITE_ANSWERS) ? verdict : undefined;
    },
    ask,
    forget() {
      verdicts = new Map();
      asked = new Map();
      retryAfter = new Map();
    },
  } satisfies PolicyVerdicts);
}
