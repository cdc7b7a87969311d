// The agent that answers consent prompts. Events of tabs start its work; whatever moves on ends it.
import { errorMessage } from '#shared/coded-error.ts';
import type { Partition } from '#shell/types/index.ts';
import type { Tab, TabEvents } from '../../../tabs/contract.ts';
import { hostOf } from '../../insight/tracker-counts.ts';
import { answerPrompt } from './answer-prompt.ts';
import { createDocumentWork, type DocumentWork, SUPERSEDED, type WorkParts } from './document-work.ts';

/** The pauses before each look at the page, from its load on. */
const RETRY_DELAYS_MS = [800, 2500, 6000];
const SETTLE_MARGIN_MS = 300;

export interface CookieAgentParts extends WorkParts {
  readonly tabEvents: TabEvents;
  /** Hears of every page whose sign-in begins, moves or ends. */
  readonly onAuthenticationChange: (listener: (view: Tab['view']) => void) => () => void;
  /** The agent is done with the page, whatever came of it. */
  readonly onFinished: (tab: Tab) => void;
  /** Judges the cookies that a site wrote while it was answered. */
  readonly settleCookies: (partition: Partition['name'], host: string) => Promise<unknown>;
}

export interface CookieAgent {
  dispose(): void;
}

export function createCookieAgent(parts: CookieAgentParts): CookieAgent {
  const { controls, records, frames, tabEvents, trace } = parts;
  const works = new Map<Tab, DocumentWork>();
  /** Tabs whose document holds back what looks like a notice. */
  const quarantined = new Set<Tab>();

  async function quarantine(tab: Tab, url: string): Promise<void> {
    const host = hostOf(url);
    if (!host || tab.view.state.closed || parts.isAuthenticationPage(tab)) return;
    if (!controls.wantsAnswer(url) || records().skipDiscovery(host)) return;
    quarantined.add(tab);
    trace('quarantine_installed');
    await frames.quarantine(tab.view).catch((error) => {
      trace('quarantine_failed', { reason: errorMessage(error).slice(0, 80) });
      quarantined.delete(tab);
    });
  }

  function releaseQuarantine(tab: Tab): void {
    if (!quarantined.delete(tab)) return;
    trace('quarantine_released');
    if (!tab.view.state.closed) frames.release(tab.view).catch(() => {});
  }

  async function begin(page: {
    readonly tab: Tab;
    readonly url: string;
    readonly title: string;
  }): Promise<void> {
    const { tab } = page;
    abandon(tab);
    if (!hostOf(page.url) || parts.isAuthenticationPage(tab)) return;
    const work = createDocumentWork(parts, page);
    works.set(tab, work);
    try {
      for (const [step, delay] of RETRY_DELAYS_MS.entries()) {
        await work.wait(delay);
        const isLast = step === RETRY_DELAYS_MS.length - 1;
        if ((await answerPrompt(work, { isLast, onNoPrompt: ({ id }) => exempt(tab, id) })) === 'done') break;
      }
      finish(work);
    } catch (error) {
      if (works.get(tab) === work) finish(work);
      if (error !== SUPERSEDED) throw error;
    }
  }

  /** Shows again what turned out to be no consent prompt: a menu or a widget must not stay hidden. */
  function exempt(tab: Tab, id: string): void {
    if (quarantined.has(tab)) frames.act(tab.view, 'exempt', id).catch(() => {});
  }

  function finish(work: DocumentWork): void {
    const { tab, seen } = work;
    abandon(tab);
    trace('finished', { searched: seen.searched, answered: seen.clicked });
    releaseQuarantine(tab);
    if (seen.searched && !tab.view.state.closed) frames.cleanUp(tab.view).catch(() => {});
    parts.onFinished(tab);
  }

  /** Ends the work on a tab's document. What a click began is still brought to its end. */
  function abandon(tab: Tab): void {
    const work = works.get(tab);
    works.delete(tab);
    work?.abandon();
    if (work?.seen.clicked) settleAfterWindow(tab.partition, work.host).catch(() => {});
  }

  async function settleAfterWindow(partition: string, host: string): Promise<void> {
    const remaining = records().answerWindowRemaining(host);
    if (remaining > 0) await parts.wait(remaining + SETTLE_MARGIN_MS);
    await parts.settleCookies(partition, host);
  }

  function release(tab: Tab): void {
    abandon(tab);
    releaseQuarantine(tab);
  }

  const offs = [
    parts.onAuthenticationChange((view) => {
      for (const tab of [...works.keys(), ...quarantined]) if (tab.view === view) release(tab);
    }),
    tabEvents.on('navigating', ({ tab, url }) => {
      abandon(tab);
      quarantined.delete(tab);
      // What the person's policy says of the site is then known before its first cookies come.
      if (hostOf(url)) controls.decideConsent(url).catch(() => {});
    }),
    tabEvents.on('ready', ({ tab, url }) => quarantine(tab, url)),
    tabEvents.on('navigated', begin),
    tabEvents.on('closed', ({ tab }) => {
      abandon(tab);
      quarantined.delete(tab);
    }),
    controls.onChange(() => {
      records().invalidateDiscovery();
      for (const tab of [...works.keys(), ...quarantined]) release(tab);
    }),
  ];

  return Object.freeze({
    dispose() {
      for (const off of offs) off();
      for (const tab of [...works.keys()]) abandon(tab);
    },
  });
}
