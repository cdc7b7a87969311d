import { setTimeout as sleep } from 'node:timers/promises';
import { createEpoch, type Epoch } from '#shared/epoch.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { Tabs } from '../../tabs/contract.ts';
import { beginSearch } from './begin-search.in-page.ts';
import type { Shortcut } from './key-router.ts';
import { whenTabIsChosen } from './when-tab-is-chosen.in-page.ts';
import { whenWriting } from './when-writing.in-page.ts';

/** How long to wait for the field: as long as pages keep what is typed for another. */
const LIMIT_MS = 8_000;
/**
 * The same for a field of a page that is being opened. A document that is on its way may take much longer on
 * a busy machine.
 */
const OPENING_LIMIT_MS = 30_000;
const LOOK_AGAIN_MS = 20;

/** Runs in the window's page. Gives what stands in the field. */
function leaveField(): string | undefined {
  const { activeElement } = document;
  document.querySelector('[data-is-left]')?.removeAttribute('data-is-left');
  if (!(activeElement instanceof HTMLElement)) return undefined;
  activeElement.toggleAttribute('data-is-left', activeElement.matches(':read-write'));
  activeElement.blur();
  return (activeElement as Partial<HTMLInputElement>).value;
}

/**
 * Runs in the window's page. False where nobody has left one, or it is gone. With another text it is that of another tab:
 * the address box of one that was closed before it had come.
 */
function returnToField(text: string | undefined): boolean {
  const field = document.querySelector<HTMLElement>('[data-is-left]');
  if (!field || (field as Partial<HTMLInputElement>).value !== text) return false;
  field.focus({ preventScroll: true });
  return document.activeElement === field;
}

/**
 * Gives the window's page the keyboard, and what was typed meanwhile as soon as it has been `asked` for this field and the
 * person can write in it.
 */
export function typeInto({ page }: ShellWindow, field: string, asked?: Promise<void>): Promise<boolean> {
  const write = () => page.call(whenWriting, [field, LIMIT_MS], { timeoutMs: LIMIT_MS });
  return page.receiveTyping(undefined, asked ? asked.then(write) : write());
}

/**
 * Types into the search field of a document that the window's page has been asked to open as a tab. It keeps the
 * keyboard until that is there.
 */
export async function typeIntoDocument(
  window: ShellWindow,
  url: string,
  tabs: Pick<Tabs, 'selectedIn' | 'getBrowserSurfaceCoordinator' | 'awaitsDocument' | 'focusTab'>,
): Promise<void> {
  const shown = () => {
    const tab = tabs.selectedIn(window);
    // Its field may be there long before all of it has loaded.
    const isThere = tab?.displayUrl === url && tab.view.state.visible && !tabs.awaitsDocument(tab);
    return isThere ? tab.view : undefined;
  };
  async function search(view: PageView): Promise<void> {
    await view.call(beginSearch, [LIMIT_MS], { timeoutMs: LIMIT_MS });
    await view.receiveTyping();
  }
  async function searchOnceShown(): Promise<void> {
    const latest = performance.now() + OPENING_LIMIT_MS;
    let end = performance.now() + LIMIT_MS;
    for (; performance.now() < end; await sleep(LOOK_AGAIN_MS)) {
      const view = shown();
      if (view) return search(view);
      const { pending, desiredTabId } = surface.presentation;
      if (pending && desiredTabId === url) end = Math.min(performance.now() + LIMIT_MS, latest);
    }
    throw new Error(`${url} has not opened.`);
  }

  const view = shown();
  if (view) return search(view);
  const surface = tabs.getBrowserSurfaceCoordinator(window);
  const isThere = surface.keepKeyboard();
  const searching = searchOnceShown();
  await Promise.all([window.page.receiveTyping(undefined, searching), searching])
    .finally(isThere)
    .catch(async (error) => {
      const tab = tabs.selectedIn(window);
      if (tab?.displayUrl !== url) throw error;
      // It came on screen without the keyboard, which this was to bring there.
      await tabs.focusTab(tab);
    });
}

const choices = new WeakMap<ShellWindow, Epoch>();

/** Types into whatever tab the window's page has been asked to bring on screen. */
export async function typeIntoChosenTab(
  window: ShellWindow,
  tabs: Pick<Tabs, 'selectedIn' | 'getBrowserSurfaceCoordinator' | 'awaitsDocument' | 'focusTab'>,
): Promise<void> {
  const { page } = window;
  const epoch = choices.get(window) ?? createEpoch();
  choices.set(window, epoch);
  const isLatest = epoch.begin();
  const isThere = tabs.getBrowserSurfaceCoordinator(window).keepKeyboard();
  const last = tabs.selectedIn(window);
  const wroteHere = page.state.focused;
  // Whoever is brought to a field there writes in it, and not whoever was in one before.
  const leaving = page.call(leaveField, []).catch(() => undefined);
  async function chosen(): Promise<void> {
    const writesHere = await page
      .call(whenTabIsChosen, [LIMIT_MS], { timeoutMs: LIMIT_MS })
      .catch(() => false);
    const tab = tabs.selectedIn(window);
    if (!isLatest() || writesHere) return;
    const stays = wroteHere && tab === last;
    if (stays && (await page.call(returnToField, [await leaving]).catch(() => false))) return;
    if (!tab?.view.state.visible) return;
    // A page that is still to come can take no letters, and the window's page the shortcuts meanwhile.
    if (tabs.awaitsDocument(tab)) await tabs.focusTab(tab);
    else await tab.view.receiveTyping();
  }
  await page.receiveTyping(undefined, chosen()).finally(isThere);
}

/** A shortcut that opens this field of the window's page. What is typed next in a web page is meant for it. */
export function intoField(field: string, shortcut: Shortcut): Shortcut[] {
  const { take = () => 'before-page' } = shortcut;
  const fromWebPage: Shortcut = {
    ...shortcut,
    leadsAway: true,
    take: (origin) => (origin.place === 'tab' ? take(origin) : undefined),
    run(origin, press) {
      shortcut.run(origin, press);
      return typeInto(origin.window, field);
    },
  };
  return [fromWebPage, shortcut];
}
