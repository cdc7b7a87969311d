// Task tabs live in the window's page. This keeps a list of them, so that they stand in the strip again after it is gone.

import { GENERAL_SPACE_KEY } from '#shared/home/contract.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import { type KeptTask, type KeptTasks, readKeptTasks } from '#shared/tabs/kept-tasks.ts';
import type { BrowserTabView } from '../../../contracts/tabs/chrome/tab-strip.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

const LONGEST_TITLE = 120;
const MOST_KEPT = 200;

export function createKeptTaskTabs(page: PageParts, onDeleted: () => void) {
  const { taskTabs, workspace } = page.stores;
  const { getUiPreference, setUiPreference } = window.OrvanPreferenceStorage;
  /**
   * The window's key. Empty until the list has been put back: what is there before that must not replace it.
   */
  let windowId = '';
  let kept: readonly KeptTask[] = [];
  /** The task that was on screen when the window was left. */
  let leftTaskId = '';
  /** The revisions of the tasks that were deleted while their tabs were open. Only what is saved anew is kept again. */
  const deleted = new Map<string, number | undefined>();

  const read = () => readKeptTasks(getUiPreference('openTaskTabs'));
  const write = (all: KeptTasks) => setUiPreference('openTaskTabs', JSON.stringify(all));

  function list(tasks: readonly KeptTask[]): void {
    for (const { id, title, spaceId, minimized, isShownFirst } of tasks) {
      const known = taskTabs.get(id);
      if (known) known.cameWithPage = false;
      const tab = known ? undefined : taskTabs.open(id, title, { spaceId, privateSession: false });
      if (!tab) continue;
      tab.minimized = minimized;
      if (isShownFirst) workspace.rememberTab(spaceId ?? GENERAL_SPACE_KEY, tab.id);
    }
  }

  function forgetDeletedTasks(): void {
    for (const { taskId, snapshot } of taskTabs.pages()) {
      deleted.set(taskId, snapshot?.revision);
      // There is nothing left that it could show.
      if (!snapshot) taskTabs.close(taskId);
    }
    kept = [];
    setUiPreference('openTaskTabs', '{}');
    page.unsentText.takeLeft({ areTasksDeleted: true });
    onDeleted();
  }

  return Object.freeze({
    /**
     * Lists the tasks again that this window had, without loading them. With `takesAll` it has also those of the windows
     * that are gone for good: the first one after a start.
     */
    restore({
      ownKey,
      takesAll,
      otherWindows,
    }: {
      readonly ownKey: string;
      readonly takesAll: boolean;
      readonly otherWindows: readonly string[];
    }): void {
      feature('auditLog').onCleared(forgetDeletedTasks);
      windowId = ownKey;
      const { left = [], theirs = [] } = Object.groupBy(Object.entries(read()), ([id]) =>
        id === ownKey || (takesAll && !otherWindows.includes(id)) ? 'left' : 'theirs',
      );
      kept = left.flatMap(([, tasks]) => tasks);
      if (left.some(([id]) => id !== ownKey)) write({ ...Object.fromEntries(theirs), [windowId]: [...kept] });

      leftTaskId = kept.find((task) => task.isOnScreen)?.id ?? '';
      list(kept);
      page.unsentText.takeLeft();
    },

    /** Takes over those of a window that has closed. Answers all that it had: some have come with their pages. */
    takeOver(key: string): readonly KeptTask[] {
      const { [key]: theirs = [], ...others } = read();
      if (!windowId || theirs.length === 0) return [];
      const added = theirs
        .filter(({ id }) => !kept.some((task) => task.id === id))
        .map((task) => ({ ...task, isShownFirst: false, isOnScreen: false }));
      kept = [...kept, ...added];
      write({ ...others, [windowId]: [...kept] });
      list(added);
      page.unsentText.takeLeft();
      return theirs;
    },

    leftTaskId: () => leftTaskId,

    ownTaskFor(lastTaskId: string): string {
      const { [windowId]: _, ...others } = read();
      const isElsewhere = Object.values(others).some((tasks) => tasks.some(({ id }) => id === lastTaskId));
      return isElsewhere ? leftTaskId : lastTaskId;
    },

    /** The order of a Space that has these pages, with all its tasks or those that it has just got. */
    putAmong(
      pageIds: readonly string[],
      spaceId: string | null,
      added?: readonly KeptTask[],
    ): readonly string[] {
      let order = pageIds;
      const tasks = (added ?? kept).toSorted((a, b) => a.place - b.place);
      for (const { id, place, after, before, ...task } of tasks) {
        const tab = taskTabs.get(id);
        if (!tab || task.minimized || task.spaceId !== spaceId) continue;
        const others = order.filter((pageId) => pageId !== tab.nativeId && pageId !== tab.id);
        const last = others.indexOf(after);
        const next = others.indexOf(before);
        const elsewhere = added ? others.length : place;
        order = others.toSpliced(last >= 0 ? last + 1 : next >= 0 ? next : elsewhere, 0, tab.id);
      }
      return order;
    },

    remember(strip: readonly BrowserTabView[]): void {
      if (!windowId) return;
      const before = new Map(kept.map((task) => [task.id, task]));
      const places = strip.filter((tab) => tab.id !== HOME_TAB_ID);
      const now = taskTabs
        .pages()
        // One without a snapshot was never saved, unless it is still as it came back. A private one leaves no trace.
        .filter(({ taskId, snapshot, detached, incognito }) => {
          const isDeleted = deleted.has(taskId) && deleted.get(taskId) === snapshot?.revision;
          const isThere = !isDeleted && !page.unsentText.isUnheardOf(taskId);
          return !detached && !incognito && isThere && (snapshot || before.has(taskId));
        })
        .map(({ id: tabId, taskId: id, title, spaceId, minimized = false }) => {
          // The one on screen stays in the strip while the person goes to another Space.
          const isAtHome = spaceId === workspace.snapshot().activeSpaceId;
          const index = isAtHome ? places.findIndex((tab) => tab.taskId === id) : -1;
          const place = index < 0 ? (before.get(id)?.place ?? places.length) : index;
          const { after, before: next } =
            index < 0
              ? (before.get(id) ?? {})
              : {
                  after: places[index - 1]?.id,
                  before: places.slice(index + 1).find(({ taskId }) => !taskId)?.id,
                };
          // It may be the task's own words.
          const safeTitle = maskMessage(title).slice(0, LONGEST_TITLE);
          const isShownFirst = workspace.rememberedTab(spaceId ?? GENERAL_SPACE_KEY) === tabId;
          const isOnScreen = workspace.snapshot().selectedTabId === tabId;
          return {
            id,
            title: safeTitle,
            spaceId,
            minimized,
            place,
            after: after ?? '',
            before: next ?? '',
            isShownFirst,
            isOnScreen,
          };
        })
        .slice(-MOST_KEPT);
      if (JSON.stringify(now) === JSON.stringify(kept)) return;
      kept = now;
      const { [windowId]: _, ...others } = read();
      write(now.length > 0 ? { ...others, [windowId]: now } : others);
      if (now.some(({ id }) => !before.has(id))) page.unsentText.takeLeft();
    },
  });
}
