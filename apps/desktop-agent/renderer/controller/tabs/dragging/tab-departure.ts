// A tab or a task leaves this window for another one.

import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { TearOffAction } from '#shared/windows/tear-off.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { turnSources } from '../../tasks/contract.ts';

type ScreenPoint = { readonly x: number; readonly y: number } | null;

export interface TearOff {
  /** Undefined when the host had refused it. With "stay" the tab keeps its window. */
  finish(release: ScreenPoint | 'stay'): Promise<TearOffAction | undefined>;
}

export function screenPointOf({ screenX: x, screenY: y }: DragEvent): ScreenPoint {
  return x || y ? { x, y } : null;
}

export function createTabDeparture(page: PageParts, { list, bar }: { list: HTMLElement; bar: HTMLElement }) {
  const { browser, taskTabs, workspace } = page.stores;
  const host = window.orvanBrowser;

  function isAtRest(taskId: string): boolean {
    const { phase, pending } = feature('taskExecution').taskPhaseSnapshot(taskId, turnSources(page.stores));
    return !pending && (phase === 'idle' || phase === 'complete');
  }

  /**
   * Whether the history lacks something of a task. Its next window reads it from there, and would show it
   * without that.
   */
  const isUnsaved = (taskId: string) => feature('taskHistoryMenu').taskHistoryUnsaved(taskId);

  /** The host's page that would go with the tab. A task takes its page along only while it is at rest. */
  function tearOffCandidate(tabId: string): string | undefined {
    const taskId = taskTabs.taskId(tabId);
    if (!taskId) return page.askSession.canMove(tabId) ? browser.listedPage(tabId)?.id : undefined;
    const tab = taskTabs.get(taskId);
    const isFree = !isUnsaved(taskId) && !page.unsentText.isLeftIn(taskId);
    const mayLeave = isAtRest(taskId) && isFree && tab?.snapshot && !tab.incognito;
    return mayLeave ? tab.nativeId : undefined;
  }

  function beginTearOff(tabId: string): TearOff | undefined {
    const pageId = tearOffCandidate(tabId);
    if (!pageId || !host?.beginTabTearOff) return undefined;
    const { left, top, right, bottom } = bar.getBoundingClientRect();
    const first = list.querySelector('.browser-tab')?.getBoundingClientRect();
    const geometry = first
      ? { left: first.left, top: first.top, width: first.width, height: first.height }
      : null;
    const begun = host.beginTabTearOff(pageId, { left, top, right, bottom }, geometry).catch(() => null);
    const leave = prepareLeave(tabId);
    const resume = page.tabStrip.holdRenders();
    list.classList.add('is-tearing-off');

    return {
      async finish(release) {
        const isTaken = (await begun)?.ok === true;
        const answer = isTaken ? await host.endTabTearOff?.(release).catch(() => null) : null;
        list.classList.remove('is-tearing-off');
        resume();
        if (answer?.pages?.every(({ id }) => id !== pageId)) await leave(answer.pages);
        else await page.browser.refreshOpenBrowserPages();
        return isTaken ? (answer?.action ?? 'none') : undefined;
      },
    };
  }

  /** Gives what closes the gap once the tab has gone. Its neighbour is only known while it is still in the strip. */
  function prepareLeave(tabId: string): (pages: readonly PageListEntry[]) => Promise<unknown> {
    const successor = page.browser.successorAfterClose(tabId);
    const wasSelected = workspace.snapshot().selectedTabId === tabId;
    const isTask = taskTabs.taskId(tabId) !== '';
    return async (pages) => {
      if (isTask) {
        const moved = { detachTask: true, preserveAssistantThread: true, pageMoved: true };
        await page.browser.closeOpenBrowserPage(tabId, moved);
        return page.browser.refreshOpenBrowserPages();
      }
      page.browser.handleOpenBrowserPages(pages);
      if (!wasSelected) return;
      return successor
        ? page.browser.openExistingBrowserPage(successor)
        : page.navigation.handleHomeNavigation();
    };
  }

  /** Gives the host a private task, which is saved nowhere: its next window finds it in the host's memory. */
  async function shareTask(taskId: string): Promise<boolean> {
    const snapshot = taskTabs.get(taskId)?.snapshot;
    const answer = snapshot && (await host?.publishTaskState?.(taskId, { snapshot }).catch(() => null));
    return answer?.ok === true;
  }

  /** Opens a tab in a window of its own, for a release outside the strip that no tear-off has taken. */
  async function detach(tabId: string, release: ScreenPoint): Promise<unknown> {
    if (tabId === HOME_TAB_ID) return;
    const point = release ? { screenX: release.x, screenY: release.y } : {};
    const taskId = taskTabs.taskId(tabId);
    if (!taskId) {
      if (!page.askSession.canMove(tabId))
        return feature('toast').show('This tab can move when your messages in Ask are sent or removed.');
      const leave = prepareLeave(tabId);
      const answer = await host?.detachPage?.(tabId, point).catch(() => null);
      return answer?.ok && leave(answer.pages);
    }
    const tab = taskTabs.get(taskId);
    // This window alone has it, and would no longer show it.
    if (page.unsentText.isLeftIn(taskId))
      return feature('toast').show('This task can move when your messages to it are sent or removed.');
    if (tab?.incognito && (tab.nativeId || !(await shareTask(taskId))))
      return feature('toast').show('This private task stays in its window.');
    if (isAtRest(taskId) && isUnsaved(taskId))
      return feature('toast').show('This task can move when it is saved.');
    if (tab?.nativeId) return feature('toast').show('This task can move when it has finished with its page.');
    const interaction = page.tabStrip.getTaskInteraction(taskId);
    const answer = await host?.detachTask?.(taskId, point, interaction).catch(() => null);
    return (
      answer?.ok &&
      page.browser.closeOpenBrowserPage(tabId, { detachTask: true, preserveAssistantThread: true })
    );
  }

  return Object.freeze({ beginTearOff, detach });
}
