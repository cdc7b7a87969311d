import { prefersReducedMotion } from '../../page/utilities/reduced-motion.ts';
import { sleep } from '../../page/utilities/sleep.ts';
import type { PageParts } from '../page-parts.ts';

/** How long the leaving view takes to fade. */
const EXIT_MS = 120;
const RETURN_MS = 240;
const DRAFT_MS = 220;

/** Ways out of a task. One runs at a time, and gives up as soon as something newer has the page. */
export function createTaskExits(page: PageParts) {
  const { task, browser, workspace, privacy, view } = page.stores;
  const focusHomeComposer = () => view.startInput?.focus({ preventScroll: true });
  /** Whether Home's text has to stay there. What was written in private is never sent otherwise. */
  const staysPrivate = () => privacy.isDraft() && Boolean(view.startInput?.value.trim());

  function showClass(name: string, duration: number): void {
    view.app?.classList.add(name);
    page.schedulePageTimeout(() => view.app?.classList.remove(name), prefersReducedMotion() ? 0 : duration);
  }

  /** Closes the browser or lets the view fade; false when another session began meanwhile. */
  async function leave(closing: { retainBrowserChrome?: boolean; preserveRendererCanvas?: boolean } = {}) {
    const { sessionEpoch } = task.snapshot();
    const isBrowserVisible = browser.isBrowserPanelVisible();
    if (isBrowserVisible) await page.browser.closeInAppBrowser(closing);
    else if (!prefersReducedMotion()) await sleep(EXIT_MS);
    return { isBrowserVisible, isCurrent: task.snapshot().sessionEpoch === sessionEpoch };
  }

  async function exclusively(exit: () => Promise<boolean>): Promise<boolean> {
    const transition = workspace.beginTaskExit();
    if (!transition) return false;
    page.taskView.rememberViewportPosition();
    try {
      return await exit();
    } finally {
      workspace.finishTaskExit(transition);
    }
  }

  return Object.freeze({
    async returnDraftToHome(): Promise<boolean> {
      // The draft goes on being written, which takes the Home that can send it.
      if (!(await page.turns.resetSession({ restoreHomeChrome: true }))) return false;
      focusHomeComposer();
      return true;
    },

    returnTaskToHome({ restoreHomeChrome = true }: { readonly restoreHomeChrome?: boolean } = {}) {
      return exclusively(async () => {
        const { selectedTabDocumentKind, browserDocumentOwner } = workspace.snapshot();
        const { isBrowserVisible, isCurrent } = await leave({
          retainBrowserChrome: true,
          preserveRendererCanvas: selectedTabDocumentKind === 'task' && browserDocumentOwner === 'none',
        });
        const isReset =
          isCurrent &&
          (await page.turns.resetSession({
            cancelRunningTask: false,
            preserveConversation: true,
            preserveTaskInteractions: true,
            skipBrowserClose: isBrowserVisible,
            restoreHomeChrome,
          }));
        if (isReset) showClass('is-home-returning', RETURN_MS);
        return isReset;
      });
    },

    async openNewTaskWorkspace({ privateSession = false }: { readonly privateSession?: boolean } = {}) {
      page.addressFocus.release();
      page.voiceMode.stepAside();
      const begun = page.home.whenBegun();
      if (begun) {
        // What is typed from here on is the next task, and waits in the host for its field.
        view.startInput?.blur();
        await begun;
      }
      if (task.snapshot().draftOpen) {
        // The person may have gone to a tab since.
        await page.navigation.enterInternalHomeBrowser();
        page.turns.setPrivateTaskDraft(privateSession || staysPrivate());
        focusHomeComposer();
        return;
      }
      await exclusively(async () => {
        const { isBrowserVisible, isCurrent } = await leave({ retainBrowserChrome: true });
        // The draft is written in Home's composer, which is seen only in Home's tab.
        const reset = {
          preserveConversation: true,
          skipBrowserClose: isBrowserVisible,
          restoreHomeChrome: true,
        };
        if (!isCurrent || !(await page.turns.resetSession(reset))) return false;
        page.taskView.setPrimaryNavigation('');
        task.patch({ draftOpen: true });
        showClass('is-new-task-entering', DRAFT_MS);
        page.turns.setPrivateTaskDraft(privateSession || staysPrivate());
        page.assistant.updateAssistantDockVisibility();
        focusHomeComposer();
        void page.history.refreshTaskSwitcher();
        return true;
      });
    },
  });
}

export type TaskExits = ReturnType<typeof createTaskExits>;
