import type { PromptVerdict } from '#shared/privacy/consent.ts';
import type { SiteAnswer } from '#shared/privacy/cookie-settings.ts';
import type { FoundControl, FoundPrompt } from '../page/find-prompts.in-page.ts';
import { answerSignature, contextOf, effectOf, pickControl } from '../prompts.ts';
import type { DocumentWork } from './document-work.ts';
import { rejectInSettings } from './settings-view.ts';

/**
 * The version of the notes, raised whenever the agent learns to handle more, so that old notes can be told
 * from new ones.
 */
const NOTE_VERSION = 4;

interface Choice {
  readonly prompt: FoundPrompt;
  readonly control: FoundControl | undefined;
  /** Absent when the control is the one of an earlier visit. */
  readonly verdict?: PromptVerdict;
}

/**
 * Looks once for a consent prompt and answers it as the person wants. `later` means that one may still come: banners
 * often appear after the page's other overlays.
 */
export async function answerPrompt(
  work: DocumentWork,
  { isLast, onNoPrompt }: { readonly isLast: boolean; readonly onNoPrompt: (prompt: FoundPrompt) => void },
): Promise<'done' | 'later'> {
  const { host, records, seen } = work;
  const answer = await work.decide();
  work.trace('decided', { answer });
  if (answer === 'none' || records().skipDiscovery(host)) return 'done';
  const record = records().get(host);
  const isRepeat = record?.answer === answer;
  const blocked = work.cookiesBlocked();
  if (isRepeat && !blocked) return 'done';

  const found = (await work.search()) ?? [];
  work.trace('searched', { candidates: found.map(({ controls }) => controls.length) });
  if (found.length === 0) {
    if (!isLast) return 'later';
    if (!seen.discoveryFailed) records().rememberNoPrompt(host);
    return 'done';
  }

  const hiddenBefore =
    record?.answer === 'hidden' && answer === 'reject' && blocked
      ? found.find((prompt) => contextOf(prompt) === record.signature)
      : undefined;
  if (hiddenBefore) {
    await work.hideForGood(hiddenBefore);
    return 'done';
  }

  const reused = isRepeat ? controlOf(found, record.signature) : undefined;
  const { choice, aiFailed } = reused ? { choice: reused } : await choose(work, found, answer, onNoPrompt);
  if (!choice) {
    if (aiFailed) return 'done';
    if (!isLast) return 'later';
    if (!seen.discoveryFailed) records().rememberNoPrompt(host);
  }
  if (choice?.control) {
    const { prompt, control } = choice;
    if (!(await work.click(control))) return 'done';
    await work.waitForPage();
    work.settle(await work.isGone(prompt), answer, answerSignature(prompt, control));
    return 'done';
  }

  if (choice?.verdict && answer === 'reject') {
    const { prompt, verdict } = choice;
    // A link may lead to another page.
    const opener = prompt.controls.find(
      ({ id, role }) => !['a', 'link'].includes(role) && effectOf(verdict, id) === 'opens_settings',
    );
    if (opener) {
      await rejectInSettings(work, prompt, opener);
      return 'done';
    }
    if (blocked) {
      await work.hideForGood(prompt);
      return 'done';
    }
  }
  const note = [`v${NOTE_VERSION}`, answer, found.map(contextOf).join('\n--\n')].join('|');
  records().remember(host, { answer: 'none', signature: note });
  return 'done';
}

/** The control that was pressed on an earlier visit. */
function controlOf(found: readonly FoundPrompt[], signature: string): Choice | undefined {
  for (const prompt of found) {
    const control = prompt.controls.find((one) => answerSignature(prompt, one) === signature);
    if (control) return { prompt, control };
  }
  return undefined;
}

/** Asks of one candidate after the other until one is a consent prompt. */
async function choose(
  work: DocumentWork,
  found: readonly FoundPrompt[],
  answer: SiteAnswer,
  onNoPrompt: (prompt: FoundPrompt) => void,
): Promise<{ readonly choice?: Choice; readonly aiFailed: boolean }> {
  let aiFailed = false;
  for (const prompt of found) {
    if (work.judged.has(contextOf(prompt))) continue;
    const verdict = await work.classify(prompt);
    if (verdict?.isConsentPrompt)
      return { choice: { prompt, verdict, control: pickControl(answer, prompt, verdict) }, aiFailed };
    if (verdict) {
      work.judged.add(contextOf(prompt));
      onNoPrompt(prompt);
    } else aiFailed = true;
  }
  return { aiFailed };
}
