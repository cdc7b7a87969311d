import { act } from 'preact/test-utils';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import { createWorkflowInspector, NEW_AUTOMATION } from './inspector-dialog.tsx';

test('instructions that are not saved are there at the next opening of their automation, and in no other', async () => {
  const kept = new Map<string, UnsentFieldTexts>();
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields: (form: string, fields: UnsentFieldTexts) => kept.set(form, fields),
    readUnsentFields: async (form: string) => ({ ok: true, fields: kept.get(form) ?? {} }),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  // The simulated page has no modal dialogs.
  const { prototype } = HTMLDialogElement;
  Object.assign(prototype, { showModal() {}, close() {} });
  onTestFinished(() => {
    for (const name of ['showModal', 'close']) Reflect.deleteProperty(prototype, name);
  });
  document.body.innerHTML = '<div id="workflow-inspector-root"></div>';
  const inspector = createWorkflowInspector();
  inspector.configure({ run: () => {}, onSaved: async () => {} });
  const report = { id: 'report', source: 'user', name: 'Report', command: 'Count' } as const;
  const open = (workflow: Parameters<typeof inspector.open>[0]) => act(() => inspector.open(workflow));
  const editor = () => document.querySelector('textarea') as HTMLTextAreaElement;

  await open(NEW_AUTOMATION);
  await act(() => {
    editor().value = 'Only on Mondays';
    editor().dispatchEvent(new Event('input', { bubbles: true }));
  });
  await open(report);
  expect(editor().value).toBe('Count');
  await open(NEW_AUTOMATION);
  expect(editor().value).toBe('Only on Mondays');

  await inspector.forgetInstructions({ ...report, command: 'Another' });
  await open(NEW_AUTOMATION);
  expect(editor().value).toBe('Only on Mondays');
  await inspector.forgetInstructions({ ...report, command: 'Only on Mondays' });
  await open(NEW_AUTOMATION);
  expect(editor().value).toBe('');
});
