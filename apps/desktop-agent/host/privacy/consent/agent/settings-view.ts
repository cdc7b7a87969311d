import type { ConsentEffect } from '#shared/privacy/consent.ts';
import type { FoundControl, FoundPrompt } from '../page/find-prompts.in-page.ts';
import { contextOf, effectOf, promptKey, signatureOf } from '../prompts.ts';
import type { DocumentWork } from './document-work.ts';

const MAX_SWITCH_ROUNDS = 8;
const SWITCH_SETTLE_MS = 300;

/** A settings view whose controls were judged. Their places count: every search gives them new ids. */
interface SettingsView {
  readonly key: string;
  readonly first: FoundPrompt;
  readonly effects: readonly (ConsentEffect | undefined)[];
}

/**
 * Rejects behind the second step of a prompt: opens its settings, turns off what is optional and saves. Any doubt ends
 * it, and then nothing was agreed to.
 */
export async function rejectInSettings(
  work: DocumentWork,
  opening: FoundPrompt,
  opener: FoundControl,
): Promise<void> {
  if (!(await work.click(opener))) return;
  await work.waitForPage();
  const opened = await openedPrompt(work, opening);
  const view = opened && (await judgedView(work, opened));
  const trouble = view ? await decline(work, view) : opened ? 'view_not_classified' : 'view_not_found';
  if (!trouble) {
    work.settle(true, 'reject', `settings|${signatureOf(opener)}`);
    return;
  }
  work.trace('settings_unresolved', { reason: trouble });
  const leftovers = view ? [opening, view.first] : [opening];
  if (!(await hideAll(work, leftovers))) return work.settle(false, 'reject', '');
  work.settle(true, 'hidden', contextOf(opening));
}

/**
 * The prompt that the click has opened: best something with switches, but one button that declines is enough.
 */
async function openedPrompt(work: DocumentWork, opening: FoundPrompt): Promise<FoundPrompt | undefined> {
  const found = (await work.search()) ?? [];
  const others = found.filter((prompt) => promptKey(prompt) !== promptKey(opening));
  return others.find(({ controls }) => controls.some(({ state }) => state)) ?? others[0];
}

async function judgedView(work: DocumentWork, first: FoundPrompt): Promise<SettingsView | undefined> {
  const verdict = await work.classify(first);
  if (!verdict?.isConsentPrompt) return undefined;
  const effects = first.controls.map(({ id }) => effectOf(verdict, id));
  return { first, key: promptKey(first), effects };
}

/** Gives the reason why it could not. */
async function decline(work: DocumentWork, view: SettingsView): Promise<string | undefined> {
  const { first, effects } = view;
  const controlIn = ({ controls }: FoundPrompt, effect: ConsentEffect, state?: FoundControl['state']) =>
    controls.find((control, place) => effects[place] === effect && (!state || control.state === state));

  /** Closes the view without storing anything. */
  async function leave(reason: string): Promise<string> {
    const now = await current(work, view);
    const cancel = now && controlIn(now, 'cancels');
    if (cancel) await work.click(cancel);
    return reason;
  }

  let finish = controlIn(first, 'declines');
  if (!finish) {
    for (let round = 0; round < MAX_SWITCH_ROUNDS; round++) {
      const now = await current(work, view);
      if (!now) return 'view_lost';
      const optional = controlIn(now, 'optional_category', 'on');
      if (!optional) break;
      if (!(await work.click(optional))) return leave('switch_click_failed');
      work.trace('switch_clicked', { round });
      await work.wait(SWITCH_SETTLE_MS);
    }
    const now = await current(work, view);
    if (!now) return 'view_lost_after_switches';
    finish = controlIn(now, 'saves_choices');
    const missing = [
      controlIn(now, 'optional_category', 'on') && 'switch_still_on',
      !effects.includes('optional_category') && 'no_optional',
      !finish && 'no_save',
    ].filter(Boolean);
    if (!finish || missing.length > 0) return leave(`not_ready:${missing.join()}`);
  }
  if (!(await work.click(finish))) return leave('finish_click_failed');
  work.trace('finish_clicked');
  await work.waitForPage();
  return (await work.isGone(first)) ? undefined : 'prompt_still_present';
}

/** The view as it is now, with ids that can be pressed. */
async function current(work: DocumentWork, { key }: SettingsView): Promise<FoundPrompt | undefined> {
  return (await work.search())?.find((prompt) => promptKey(prompt) === key);
}

/**
 * Hides what is left of the prompt, only while the site's cookies are blocked: then nobody sees a banner, and nothing
 * was agreed to.
 */
async function hideAll(work: DocumentWork, leftovers: readonly FoundPrompt[]): Promise<boolean> {
  if (!work.cookiesBlocked()) return false;
  const keys = leftovers.map(promptKey);
  const present = ((await work.search()) ?? []).filter((prompt) => keys.includes(promptKey(prompt)));
  if (present.length === 0) return false;
  for (const prompt of present) if (!(await work.hide(prompt))) return false;
  for (const prompt of leftovers) if (!(await work.isGone(prompt))) return false;
  return true;
}
