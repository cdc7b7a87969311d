import { setTimeout as pause } from 'node:timers/promises';
import { hasCode, ignoreGone } from '../../engine/errors.ts';
import type { FramePage, FramePages } from '../../internals.ts';
import type { Appearance, PageView, ShellWindow, Windows } from '../../types/index.ts';
import { closePanel, preparePanelKit, returnKeyboard } from './panel-kit.in-page.ts';
import { PANEL_STYLE } from './style.ts';

export interface PanelPlace {
  readonly window?: ShellWindow | undefined;
  readonly title?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

export interface PanelHabits<Answer> {
  /** A key has asked for it, and what was typed since is meant for it. */
  readonly receivesTyping?: boolean;
  /** It may come in the middle of a word, and waits for the end of that. */
  readonly comesByItself?: boolean;
  /**
   * Answers only when the view that had the keyboard has it again: for what then acts on that view. Not for what a page
   * asks: that stands still until it has the answer.
   */
  readonly waitsForKeyboard?: boolean;
  /** The person has gone on elsewhere with this answer, and takes the keyboard along. */
  readonly leadsAway?: (answer: Answer) => boolean;
  /** What is typed after this answer waits until then for another view, which the answer leads to. */
  readonly leadsOn?: (answer: Answer) => Promise<unknown> | undefined;
  /** Where they go on, if not in the view that had the keyboard. */
  readonly goesOnIn?: (answer: Answer | undefined) => Promise<PageView | undefined> | undefined;
}

/**
 * How long to wait for the keyboard to be back. Only a page that hangs takes longer to get the keyboard back.
 */
const RETURN_LIMIT_MS = 1_000;

/** Gives the keyboard back, and what was typed since the panel was put aside with it, in order. */
async function goOnTyping(
  page: FramePage,
  typedIn: PageView | undefined,
  led: Promise<unknown> | undefined,
): Promise<void> {
  const returned = typedIn ? typedIn.receiveTyping(undefined, led) : page.call(returnKeyboard);
  await Promise.race([returned.catch(ignoreGone), pause(RETURN_LIMIT_MS, undefined, { ref: false })]);
}

/** Menus, questions and file choosers, drawn by the shell itself over a window's pages. */
export interface Panels {
  /** Nothing when the panel was closed, taken back, or went with its window. */
  show<Answer>(
    place: PanelPlace,
    panel: (page: FramePage, id: string) => Promise<Answer | undefined>,
    habits?: PanelHabits<Answer>,
  ): Promise<Answer | undefined>;
}

export interface PanelParts {
  readonly framePages: FramePages;
  readonly windows: Windows;
  readonly appearance: Appearance;
}

export function createPanels({ framePages, windows, appearance }: PanelParts): Panels {
  let lastId = 0;
  /**
   * Settles, by window, when the keyboard is back. The keyboard is on its way back from the last panel of a
   * window. The next one would lose it to the page.
   */
  const returns = new WeakMap<ShellWindow, Promise<void> | undefined>();

  async function show<Answer>(
    { window, title = '', signal }: PanelPlace,
    panel: (page: FramePage, id: string) => Promise<Answer | undefined>,
    {
      receivesTyping = false,
      comesByItself = false,
      waitsForKeyboard = true,
      leadsAway,
      leadsOn,
      goesOnIn,
    }: PanelHabits<Answer> = {},
  ): Promise<Answer | undefined> {
    if (signal?.aborted) return undefined;
    const shown = window ?? windows.focused ?? windows.all.find(({ state }) => state.visible);
    const own = shown ? undefined : await openOwnWindow(title);
    const page = framePages.any(shown ?? own);
    const interrupts = comesByItself && (await page.whenNobodyWrites(signal));
    await returns.get(page.window);
    if (leadsOn) await page.untilTyped();
    const id = `panel-${++lastId}`;
    const close = () => void page.call(closePanel, id).catch(ignoreGone);
    const openedAt = performance.now();
    const typedIn = page.receiver() ?? page.window.views.find(({ state }) => state.focused);
    let answer: Answer | undefined;
    const letKeyboardGo = page.keepKeyboard();
    signal?.addEventListener('abort', close);
    try {
      await page.call(preparePanelKit, PANEL_STYLE, appearance.dark, interrupts);
      if (signal?.aborted) return undefined;
      const isThere = receivesTyping ? await page.receiveTyping() : undefined;
      const answering = panel(page, id);
      isThere?.().catch(ignoreGone);
      answer = await answering;
      return answer;
    } catch (error) {
      if (hasCode(error, 'gone')) return undefined;
      throw error;
    } finally {
      signal?.removeEventListener('abort', close);
      if (own) await own.destroy();
      else if (answer === undefined || !leadsAway?.(answer)) {
        // It may have come while the person was already on the way to another view.
        const next = page.receiver(openedAt);
        const led = answer === undefined ? undefined : leadsOn?.(answer);
        const goOn = async () => goOnTyping(page, next ?? (await goesOnIn?.(answer)) ?? typedIn, led);
        const hasKeyboard = goOn().finally(letKeyboardGo);
        returns.set(page.window, hasKeyboard);
        if (waitsForKeyboard && !led) await hasKeyboard;
      } else letKeyboardGo();
    }
  }

  /** Opens a window for questions that come while there is nothing to put them on. */
  function openOwnWindow(title: string): Promise<ShellWindow> {
    const bounds = { width: 560, height: 320 };
    return windows.open({ title, bounds, show: 'focused', page: { partition: 'shell-panels' } });
  }

  return Object.freeze({ show });
}
