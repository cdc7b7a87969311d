import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import type { PageParts } from '../page-parts.ts';

const BROWSER_STEPS: ActionId = 'sandboxed_browser_steps';
const TITLE = 'Ask about a website';
const QUESTION = 'What would you like to know about this website?';

const ASKING_FOR_WEBSITE: TaskResult = {
  ok: false,
  mode: 'agent_turn',
  status: 'needs_input',
  assistantMessage: 'Enter a website or search in the address bar, then ask about the page.',
  execution: {
    ok: true,
    action: BROWSER_STEPS,
    reason: 'browser_navigation_required',
    needsUserInput: true,
    initialMessageRole: 'assistant',
  },
};

/** How a conversation begins that is about the website on screen. */
export const WEBSITE_QUESTION = {
  title: TITLE,
  placeholder: 'Ask about this website…',
  result: {
    ...ASKING_FOR_WEBSITE,
    assistantMessage: QUESTION,
    execution: {
      ok: false,
      action: BROWSER_STEPS,
      needsUserInput: true,
      initialMessageRole: 'assistant',
    },
    pendingTask: { action: BROWSER_STEPS, awaitingWebsite: false },
  } satisfies TaskResult,
};

export type WebsiteQuestionTask = ReturnType<typeof createWebsiteQuestionTask>;

/** The task that begins without a question: the user opens a website in it first, and then asks about that. */
export function createWebsiteQuestionTask(page: PageParts) {
  const { task, taskTabs, browser, view } = page.stores;
  const waitsForWebsite = () => task.snapshot().currentExecution?.reason === 'browser_navigation_required';

  function setPlaceholder(placeholder: string): void {
    window.OrvanRenderer.surfaceState('taskComposer').patch('command', { placeholder });
    page.taskView.resizeFollowupComposer();
  }

  /** Gives the test of whether the user is still where they are now. */
  function rememberPlace(): () => boolean {
    const place = () => {
      const { currentTaskId, sessionEpoch } = task.snapshot();
      return [currentTaskId, sessionEpoch, browser.snapshot().activeBrowserViewId].join('|');
    };
    const remembered = place();
    return () => place() === remembered;
  }

  /**
   * Gives the composer the keyboard, if the website didn't get it with its address. Whoever is at work there
   * by now keeps it.
   */
  function focusComposer(): void {
    const isFree = document.activeElement === document.body && !page.keyboard.isWithWebPage();
    if (isFree) document.getElementById('command')?.focus();
  }

  async function begin(): Promise<void> {
    const result = await page.home.runHomeTask(TITLE, {
      taskTitle: TITLE,
      displayMessage: TITLE,
      presentation: { version: 1, kind: 'websiteQuestion', route: 'browser' },
      suppressInitialUserMessage: true,
      resetSession: true,
      execute: () => ASKING_FOR_WEBSITE,
    });
    if (!result || !waitsForWebsite()) return;
    setPlaceholder('Enter a website in the address bar above…');
    const isStillThere = rememberPlace();
    await page.keyboard.toThisPage();
    requestAnimationFrame(() => {
      // Whoever writes their question first goes on in the composer, which had the keyboard until now.
      const isAsking = document.querySelector<HTMLTextAreaElement>('#command')?.value;
      if (isAsking || !isStillThere()) return;
      view.browserAddress?.focus();
      view.browserAddress?.select();
    });
  }

  /**
   * Asks about the website that has come. Only the first one is asked about: afterwards the conversation ends
   * with an answer, which must stay.
   */
  async function afterNavigation({ taskContext }: { readonly taskContext: boolean }): Promise<void> {
    const { currentTaskId, currentExecution } = task.snapshot();
    const isOwnPage = taskTabs.ownerOfNative(browser.snapshot().activeBrowserViewId) === currentTaskId;
    if (!taskContext || !currentTaskId || !isOwnPage || !waitsForWebsite()) return;
    page.taskQuestions.syncConversationPrompt({ copyText: QUESTION });
    setPlaceholder(WEBSITE_QUESTION.placeholder);
    focusComposer();
    const saved: TaskResult = taskTabs.get(currentTaskId)?.snapshot?.result ?? {};
    await page.history.saveCurrentTaskHistory({
      ...saved,
      ...ASKING_FOR_WEBSITE,
      assistantMessage: QUESTION,
      execution: currentExecution,
      pendingTask: { action: BROWSER_STEPS, awaitingWebsite: false },
    });
  }

  page.chromeSources.onAddressNavigationCommitted(afterNavigation);
  return Object.freeze({ begin, waitsForWebsite });
}
