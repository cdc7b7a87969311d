// What the Cookie Agent's settings page shows, and how it changes it.
import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { PageMethods } from '#shared/contracts/host.ts';
import type { CookieAgentActivity, ProtectionLevel } from '#shared/privacy/contract.ts';
import {
  CONSENT_ANSWERS,
  type CookieControlsPatch,
  type CookieControlsSettings,
  cookieSiteHost,
  SITE_ANSWERS,
  type SiteAnswer,
} from '#shared/privacy/cookie-settings.ts';
import { createSequence } from '#shared/sequence.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { unsentForms } from '../../core/unsent-fields.ts';

export interface CookieStoreState {
  /** A page shows it. */
  readonly active: boolean;
  readonly status: 'idle' | 'loading' | 'ready' | 'error';
  /** Of the host's last good answer. */
  readonly settings: CookieControlsSettings | null;
  readonly history: readonly CookieAgentActivity[];
  /** What the person writes and has not saved yet. The panel goes with its tab. */
  readonly policyDraft: string | null;
  /** The saved policy as they know it. */
  readonly policyShown: string;
  /** They were asked whether theirs replaces it, as it had been changed elsewhere. */
  readonly policyAsked: boolean;
  /** For the next site that gets a rule. */
  readonly ruleAnswer: SiteAnswer;
  /** Whether the agent may use AI, for which it needs secure storage. */
  readonly aiAccess: 'unknown' | 'needed' | 'working' | 'ready';
  readonly aiAccessError: string;
  /** For the person. */
  readonly notice: string;
}

const COOKIE_STORE_DEFAULTS: CookieStoreState = Object.freeze({
  active: false,
  status: 'idle',
  settings: null,
  history: [],
  policyDraft: null,
  policyShown: '',
  policyAsked: false,
  ruleAnswer: 'reject',
  aiAccess: 'unknown',
  aiAccessError: '',
  notice: '',
});

const UNSENT_POLICY = 'cookie-policy';
const UNSENT_RULE = 'cookie-rule';
const NOT_SAVED = "Couldn't save that change. Try again.";
const NO_SITE = 'Enter a website address, like example.com.';
const NOT_GRANTED = "Secure storage access wasn't completed. Try again when you're ready.";

export type CookieControlsStore = ReturnType<typeof createCookieControlsStore>;

/** Each change says whether it was saved. */
export function createCookieControlsStore({
  bridge,
  apiRequest,
}: {
  readonly bridge: PageMethods;
  readonly apiRequest?: ApiRequest;
}) {
  const store = createObservableStore<CookieStoreState>(COOKIE_STORE_DEFAULTS, {
    immutableKeys: ['settings'],
  });
  let disposed = false;
  /**
   * Makes changes one after the other, each to what holds then: the agent and other windows change settings,
   * too.
   */
  const inTurn = createSequence();

  function change(
    make: (settings: CookieControlsSettings | null) => CookieControlsPatch | undefined,
    isKept: (settings: CookieControlsSettings) => boolean = () => true,
  ): Promise<boolean> {
    return inTurn(async () => {
      const newest = await bridge.getCookieControls?.().catch(() => undefined);
      const patch = disposed ? undefined : make(newest?.consent ? newest : store.snapshot().settings);
      if (!patch) return false;
      const settings = await bridge.updateCookieControls?.(patch).catch(() => undefined);
      if (disposed) return false;
      const saved = settings?.consent !== undefined && isKept(settings);
      store.patch({ ...(settings?.consent && { settings }), notice: saved ? '' : NOT_SAVED });
      return saved;
    });
  }

  /** Changes the settings for a site that the person typed; `make` gets its host. */
  async function changeSite(
    site: string,
    make: (host: string, settings: CookieControlsSettings) => CookieControlsPatch,
    isKept: (host: string, settings: CookieControlsSettings) => boolean,
  ): Promise<boolean> {
    const host = cookieSiteHost(site);
    if (!store.snapshot().settings) return false;
    if (!host) {
      store.patch({ notice: NO_SITE });
      return false;
    }
    return change(
      (settings) => (settings ? make(host, settings) : undefined),
      (settings) => isKept(host, settings),
    );
  }

  async function reload(): Promise<boolean> {
    if (disposed) return false;
    store.patch({ status: store.snapshot().settings ? 'ready' : 'loading', notice: '' });
    const [settings, history] = await Promise.all([
      bridge.getCookieControls?.().catch(() => undefined),
      bridge.getCookieAgentHistory?.().catch(() => undefined),
    ]);
    if (disposed) return false;
    if (!settings?.consent || !settings.blockCookies) {
      store.patch({ status: 'error' });
      return false;
    }
    store.patch({ status: 'ready', settings, ...(Array.isArray(history) && { history }) });
    void readDrafts();
    void checkAiAccess();
    return true;
  }

  async function readDrafts(): Promise<void> {
    const before = store.snapshot().policyDraft;
    const { policyDraft = null, policyShown = '' } = await unsentForms.read(UNSENT_POLICY, unsentPolicy());
    const { ruleAnswer } = await unsentForms.read(UNSENT_RULE);
    if (disposed) return;
    // Somebody may be typing already.
    if (store.snapshot().policyDraft === before) store.patch({ policyDraft, policyShown });
    if (isOneOf(ruleAnswer, SITE_ANSWERS)) store.patch({ ruleAnswer });
  }

  function unsentPolicy(): UnsentFieldTexts {
    const { policyDraft, policyShown } = store.snapshot();
    return policyDraft === null ? {} : { policyDraft, policyShown };
  }

  const keepPolicy = () => unsentForms.keep(UNSENT_POLICY, unsentPolicy());

  async function checkAiAccess(): Promise<void> {
    if (!apiRequest || disposed) return;
    const answer = await apiRequest('/api/cookies/ai-access')
      .then(async (response) => response.ok && (await response.json()))
      .catch(() => undefined);
    const { enabled } = membersOf(answer);
    if (disposed || typeof enabled !== 'boolean') return;
    store.patch({ aiAccess: enabled ? 'ready' : 'needed', aiAccessError: '' });
  }

  async function enableAiAccess(): Promise<boolean> {
    if (!apiRequest || disposed || store.snapshot().aiAccess === 'working') return false;
    store.patch({ aiAccess: 'working', aiAccessError: '' });
    const answer = await apiRequest('/api/cookies/ai-access', { method: 'POST' })
      .then((response) => response.json())
      .catch(() => undefined);
    if (disposed) return false;
    const { enabled, error } = membersOf(answer);
    const granted = enabled === true;
    store.patch(
      granted ? { aiAccess: 'ready' } : { aiAccess: 'needed', aiAccessError: textOf(error) || NOT_GRANTED },
    );
    return granted;
  }

  return Object.freeze({
    subscribe: store.subscribe,
    snapshot: store.snapshot,
    async setActive(active: boolean): Promise<boolean> {
      store.patch({ active });
      return active ? reload() : true;
    },
    reload,
    checkAiAccess,
    enableAiAccess,
    setEnabled: (enabled: boolean) => change(() => ({ enabled })),
    setAnswer: (answer: CookieControlsSettings['consent']['answer']) =>
      change(() => (isOneOf(answer, CONSENT_ANSWERS) ? { consent: { answer } } : undefined)),
    writePolicy(policyDraft: string): void {
      const { policyDraft: before, settings } = store.snapshot();
      store.patch({ policyDraft, ...(before === null && { policyShown: settings?.consent.policy ?? '' }) });
      keepPolicy();
    },
    /**
     * Saves the policy. One that was changed in a conversation or in another window meanwhile is shown first,
     * and replaced the next time.
     */
    async setPolicy(policy: string): Promise<boolean> {
      const saved = await change((settings) => {
        const { policyDraft, policyShown } = store.snapshot();
        const newest = settings?.consent.policy ?? policyShown;
        if (policyDraft === null || newest === policyShown || newest === policy.trim())
          return { consent: { policy } };
        store.patch({ settings, policyShown: newest, policyAsked: true });
        return undefined;
      });
      if (saved) {
        const { policyDraft, settings } = store.snapshot();
        store.patch({
          policyDraft: policyDraft === policy ? null : policyDraft,
          policyShown: settings?.consent.policy ?? '',
          policyAsked: false,
        });
      }
      keepPolicy();
      return saved;
    },
    discardPolicyDraft(): void {
      store.patch({ policyDraft: null, policyAsked: false });
      keepPolicy();
    },
    setProtectionLevel: (level: ProtectionLevel) =>
      change(() => ({ blockCookies: { keepNecessary: level !== 'strict' } })),
    setNotify: (notify: boolean) => change(() => ({ notify })),
    setInsights: (insights: boolean) => change(() => ({ insights })),
    setBlockCookies: (enabled: boolean) => change(() => ({ blockCookies: { enabled } })),
    chooseRuleAnswer(ruleAnswer: SiteAnswer): void {
      store.patch({ ruleAnswer });
      unsentForms.keep(UNSENT_RULE, { ruleAnswer });
    },
    addSiteRule: async (site: string, answer: SiteAnswer): Promise<boolean> =>
      isOneOf(answer, SITE_ANSWERS) &&
      changeSite(
        site,
        (host, { consent }) => ({ consent: { sites: { ...consent.sites, [host]: answer } } }),
        (host, { consent }) => consent.sites[host] === answer,
      ),
    removeSiteRule: (host: string) =>
      change((settings) => {
        const { [host]: _, ...sites } = settings?.consent.sites ?? {};
        return settings ? { consent: { sites } } : undefined;
      }),
    allowCookiesFor: (site: string) =>
      changeSite(
        site,
        (host, { blockCookies: { allowedSites } }) => ({
          blockCookies: { allowedSites: [...new Set([...allowedSites, host])] },
        }),
        (host, { blockCookies }) => blockCookies.allowedSites.includes(host),
      ),
    stopAllowingCookiesFor: (host: string) =>
      change((settings) =>
        settings
          ? {
              blockCookies: {
                allowedSites: settings.blockCookies.allowedSites.filter((one) => one !== host),
              },
            }
          : undefined,
      ),
    async clearHistory(): Promise<boolean> {
      const history = await bridge.clearCookieAgentHistory?.().catch(() => undefined);
      if (disposed) return false;
      const cleared = Array.isArray(history);
      store.patch(cleared ? { history, notice: '' } : { notice: "Couldn't clear the history. Try again." });
      return cleared;
    },
    dismissNotice: () => void store.patch({ notice: '' }),
    dispose() {
      disposed = true;
    },
  });
}

let shared: CookieControlsStore | undefined;

/** The page's own store. */
export function getCookieControlsStore(): CookieControlsStore {
  shared ??= createCookieControlsStore({
    bridge: window.orvanBrowser ?? {},
    apiRequest: window.OrvanApi.request,
  });
  return shared;
}
