// One loaded document that the consent agent works on, and the steps that all of its ways have in common.
import type { PromptVerdict } from '#shared/privacy/consent.ts';
import type { SiteAnswer } from '#shared/privacy/cookie-settings.ts';
import type { Tab } from '../../../tabs/contract.ts';
import type { CookieDecisions } from '../../cookies/cookie-controls.ts';
import { hostOf } from '../../insight/tracker-counts.ts';
import type { ChooseControl } from '../memory/prompt-verdicts.ts';
import type { CookieAgentRecords, RememberedAnswer } from '../memory/records.ts';
import type { FoundPrompt } from '../page/find-prompts.in-page.ts';
import type { ConsentFrames } from '../page/frames.ts';
import { contextOf, promptKey } from '../prompts.ts';

const VERIFY_DELAY_MS = 900;
/** How often to look whether a prompt has gone. A closing dialog may stay on screen for a moment. */
const VERIFY_CHECKS = 5;

/** What the agent did, step by step. Never a site, and nothing of a page's words. */
export type Trace = (step: string, detail?: object) => void;

export interface WorkParts {
  readonly controls: CookieDecisions;
  /** Of the profile that is open, so ask anew each time. */
  readonly records: () => CookieAgentRecords;
  readonly frames: ConsentFrames;
  readonly chooseControl: ChooseControl;
  readonly isAuthenticationPage: (tab: Tab) => boolean;
  readonly wait: (ms: number) => Promise<void>;
  /** The prompt was answered or hidden, and is gone. */
  readonly onAnswered: (tab: Tab, answer: RememberedAnswer) => void;
  readonly trace: Trace;
}

export type DocumentWork = ReturnType<typeof createDocumentWork>;

/** Thrown out of any step when the document, the settings or a sign-in has moved on: nothing more may happen. */
export const SUPERSEDED = Symbol('superseded');

export function createDocumentWork(
  parts: WorkParts,
  { tab, url, title }: { readonly tab: Tab; readonly url: string; readonly title: string },
) {
  const { controls, records, frames } = parts;
  const { view } = tab;
  const host = hostOf(url);
  let isOpen = true;
  let answer: SiteAnswer | 'none' = 'none';
  /** The prompts that turned out to be none, by their contexts. */
  const judged = new Set<string>();
  const seen = { searched: false, clicked: false, discoveryFailed: false };

  const isCurrent = () => isOpen && !view.state.closed && !parts.isAuthenticationPage(tab);

  async function current<Result>(step: Promise<Result>): Promise<Result> {
    const result = await step;
    if (!isCurrent()) throw SUPERSEDED;
    return result;
  }
  const wait = (ms: number) => current(parts.wait(ms));

  async function decide(): Promise<SiteAnswer | 'none'> {
    answer = await current(controls.decideConsent(url, { title }));
    return answer;
  }

  /**
   * Checks once more whether anything may be done to the page, right before it is: the person may have changed their
   * mind while the AI was thinking.
   */
  async function authorize(): Promise<void> {
    if ((await current(controls.decideConsent(url, { title }))) !== answer) throw SUPERSEDED;
  }

  /**
   * Looks for prompts on the page. Undefined when that failed, which is not the same as having found nothing.
   */
  async function search({ complete = false } = {}): Promise<readonly FoundPrompt[] | undefined> {
    seen.searched = true;
    const found = await current(frames.findPrompts(view).catch(() => undefined));
    if (!found?.complete) seen.discoveryFailed = true;
    return found && (found.complete || (!complete && found.prompts.length > 0)) ? found.prompts : undefined;
  }

  async function classify(prompt: FoundPrompt): Promise<PromptVerdict | null> {
    const verdict = await current(records().classifyPrompt(host, prompt, parts.chooseControl));
    parts.trace('classified', {
      answered: verdict !== null,
      consent: verdict?.isConsentPrompt === true,
      effects: verdict?.controls.map(({ effect }) => effect),
    });
    return verdict;
  }

  /** Whether the control was there, unchanged, and was pressed. */
  async function click({ id }: { readonly id: string }): Promise<boolean> {
    await authorize();
    records().openAnswerWindow(host);
    seen.clicked = true;
    return current(frames.act(view, 'click', id).catch(() => false));
  }

  async function hide({ id }: FoundPrompt): Promise<boolean> {
    await authorize();
    return current(frames.act(view, 'hide', id).catch(() => false));
  }

  async function isGone(prompt: FoundPrompt): Promise<boolean> {
    const key = promptKey(prompt);
    for (let check = 1; ; check++) {
      const found = await search({ complete: true });
      if (found && !found.some((other) => promptKey(other) === key)) return true;
      if (check === VERIFY_CHECKS) return false;
      await wait(VERIFY_DELAY_MS);
    }
  }

  /** Notes what came of an answer. It counts when the prompt is gone; otherwise the next visit tries again. */
  function settle(gone: boolean, outcome: RememberedAnswer, signature: string): void {
    if (gone) {
      records().remember(host, { answer: outcome, signature });
      parts.onAnswered(tab, outcome);
    } else records().forget(host);
  }

  async function hideForGood(prompt: FoundPrompt): Promise<void> {
    if (await hide(prompt)) settle(await isGone(prompt), 'hidden', contextOf(prompt));
  }

  return Object.freeze({
    tab,
    url,
    host,
    judged,
    seen: seen as Readonly<typeof seen>,
    records,
    trace: parts.trace,
    /** Whether the site's cookies are blocked: it forgets its answers on every visit then. */
    cookiesBlocked: () => !controls.cookiesAllowedFor(url),
    wait,
    /** Waits until the page has carried out what was pressed. */
    waitForPage: () => wait(VERIFY_DELAY_MS),
    decide,
    search,
    classify,
    click,
    hide,
    hideForGood,
    isGone,
    settle,
    abandon() {
      isOpen = false;
    },
  });
}
