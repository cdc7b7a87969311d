import { afterEach, expect, test, vi } from 'vitest';

import type { PageParts } from '../page-parts.ts';
import { createWebsiteQuestionTask } from './website-question.ts';

afterEach(() => vi.unstubAllGlobals());

test.for([
  ['stays with whoever writes in the website already', true, ''],
  ['goes to the question otherwise', false, 'command'],
] as const)(
  'once a website has opened to be asked about, the keyboard %s',
  async ([, isInWebsite, focused]) => {
    document.body.innerHTML = '<textarea id="command"></textarea>';
    vi.stubGlobal('OrvanRenderer', { surfaceState: () => ({ patch: () => {} }) });
    const task = { currentTaskId: 'task', currentExecution: { reason: 'browser_navigation_required' } };
    const toThisPage = vi.fn();
    let hasOpened = async (_: { taskContext: boolean }) => {};
    createWebsiteQuestionTask({
      stores: {
        task: { snapshot: () => task },
        tabs: { ownerOfNative: () => 'task', get: () => undefined },
        browser: { snapshot: () => ({ activeBrowserViewId: 'page' }) },
      },
      keyboard: { isWithWebPage: () => isInWebsite, toThisPage },
      taskView: { resizeFollowupComposer: () => {} },
      taskQuestions: { syncConversationPrompt: () => {} },
      history: { saveCurrentTaskHistory: async () => {} },
      chromeSources: {
        onAddressNavigationCommitted(listener: typeof hasOpened) {
          hasOpened = listener;
        },
      },
    } as unknown as PageParts);

    await hasOpened({ taskContext: true });
    expect(document.activeElement?.id).toBe(focused);
    expect(toThisPage).not.toHaveBeenCalled();
  },
);
