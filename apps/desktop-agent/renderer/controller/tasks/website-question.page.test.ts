import { afterEach, expect, test, vi } from 'vitest';

import type { PageParts } from '../page-parts.ts';
import { createWebsiteQuestionTask } from './website-question.ts';

afterEach(() => vi.unstubAllGlobals());

function open(isInWebsite: boolean) {
  document.body.innerHTML = '<input id="browser-address"><textarea id="command"></textarea>';
  vi.stubGlobal('OrvanRenderer', { surfaceState: () => ({ patch: () => {} }) });
  const task = { currentTaskId: 'task', currentExecution: { reason: 'browser_navigation_required' } };
  const toThisPage = vi.fn(async () => {});
  let hasOpened = async (_: { taskContext: boolean }) => {};
  const { begin } = createWebsiteQuestionTask({
    stores: {
      task: { snapshot: () => task },
      taskTabs: { ownerOfNative: () => 'task', get: () => undefined },
      browser: { snapshot: () => ({ activeBrowserViewId: 'page' }) },
      view: { browserAddress: document.getElementById('browser-address') },
    },
    home: { runHomeTask: async () => ({}) },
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
  return { begin, toThisPage, hasOpened };
}

test.each([
  ['is in the address first', '', 'browser-address'],
  ['stays with whoever writes the question first', 'Opening ', 'command'],
])('the keyboard %s', async (_, written, focused) => {
  const { begin } = open(false);
  const composer = document.querySelector('textarea');
  composer?.focus();
  const begun = begin();
  if (composer) composer.value = written;
  await begun;
  await new Promise(requestAnimationFrame);
  expect(document.activeElement?.id).toBe(focused);
});

test.for([
  ['stays with whoever writes in the website already', true, ''],
  ['goes to the question otherwise', false, 'command'],
] as const)(
  'once a website has opened to be asked about, the keyboard %s',
  async ([, isInWebsite, focused]) => {
    const { hasOpened, toThisPage } = open(isInWebsite);
    await hasOpened({ taskContext: true });
    expect(document.activeElement?.id).toBe(focused);
    expect(toThisPage).not.toHaveBeenCalled();
  },
);
