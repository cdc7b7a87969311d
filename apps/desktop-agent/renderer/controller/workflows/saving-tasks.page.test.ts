import { expect, onTestFinished, test, vi } from 'vitest';
import type { PageParts } from '../page-parts.ts';
import { saveCurrentTask } from './saving-tasks.ts';

test('an automation that was tested is saved once, however often the button is pressed', async () => {
  const json = vi.fn(async () => ({ workflow: { id: 'hours', name: 'Hours' } }));
  vi.stubGlobal('OrvanApi', { json });
  vi.stubGlobal('OrvanRenderer', { getFeature: () => ({ forgetInstructions() {} }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  let task: object = {
    currentTaskCommand: '@Hours',
    currentExecution: { run: { workflow: { authoringDraftId: 'draft' } } },
  };
  const told: string[] = [];
  const output = {
    isVisible: () => true,
    commitVisible: (commit: () => void) => commit(),
    append: (_: string, text: string) => told.push(text),
  };
  const page = {
    stores: { task: { snapshot: () => task, patch: (change: object) => (task = { ...task, ...change }) } },
    outputs: { capture: () => output },
    dialogs: { openOrvanDialog: async () => ({ confirmed: true, value: 'Again' }) },
    history: { titleFromCommand: (command: string) => command },
    promotedWorkflows: { refresh: async () => {} },
  } as unknown as PageParts;

  await saveCurrentTask(page);
  await saveCurrentTask(page);
  expect(json).toHaveBeenCalledTimes(1);
  expect(told[1]).toContain('already');
});
