import { expect, onTestFinished, test, vi } from 'vitest';
import type { TodoRecord } from '#shared/home/contract.ts';
import type { PageParts } from '../page-parts.ts';
import { createTodoOperations } from './todos.ts';

test.each([
  ['task', 'needs_input', 'task'],
  ['task', 'failed', 'run'],
  ['deleted', 'needs_input', 'run'],
  [undefined, 'needs_input', 'run'],
  ['task', 'running', 'task'],
  ['task', 'needs_input', 'run', true],
] as const)(
  'the automation of a to-do in the conversation "%s" that is %s is looked at in its %s',
  async (taskHistoryId, status, place, interrupted?: boolean) => {
    let view: ((todo: TodoRecord) => Promise<unknown>) | undefined;
    vi.stubGlobal('OrvanRenderer', {
      getFeature: () => ({ configure: (given: { view?: typeof view }) => (view ??= given.view) }),
    });
    onTestFinished(() => void vi.unstubAllGlobals());
    vi.stubGlobal('OrvanApi', {
      json: async (path: string) =>
        /\/(?:task|run)$/.test(path) ? { interrupted } : Promise.reject(new Error('gone')),
    });
    const opened: string[] = [];
    const page = {
      stores: { workspace: { update() {} }, taskTabs: { get() {} } },
      documents: { onRoute() {} },
      document: { isInternal: true },
      browser: { openTaskDocument: async (taskId: string) => opened.push(taskId) },
      workflows: { viewWorkflowRun: async () => opened.push('run') },
    };
    createTodoOperations(page as unknown as PageParts);
    await view?.({ workflowRunId: 'run', taskHistoryId, status } as TodoRecord);
    expect(opened).toEqual([place]);
  },
);

test('over the list of to-dos the address box no longer shows the tab that was left', async () => {
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ configure() {}, refresh: async () => {} }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  let address = 'https://library.example/';
  const page = {
    stores: { workspace: { update() {} }, taskTabs: {} },
    documents: { onRoute() {} },
    document: { isInternal: true },
    overlays: { closeToolbarPopovers() {} },
    taskView: { rememberViewportPosition() {} },
    navigation: { enterExclusiveWorkspaceSurface: async () => true },
    browser: { showDocument: (shown: string) => (address = shown) },
  };
  await createTodoOperations(page as unknown as PageParts).openTasksPage();
  expect(address).toBe('');
});
