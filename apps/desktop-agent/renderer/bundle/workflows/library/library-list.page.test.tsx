import { render } from 'preact';
import { expect, test, vi } from 'vitest';

import type { LibraryWorkflow } from '#shared/workflows/contract.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import { WorkflowLibraryList } from './library-list.tsx';
import { createLibraryStore } from './library-store.ts';

test('what was saved while the page was hidden, or just before it opened, comes into view where it then stands', async () => {
  const shown: string[] = [];
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(false);
  Element.prototype.scrollIntoView = function () {
    const rows = [...document.querySelectorAll('.workflow-row-name')].map(({ textContent }) => textContent);
    shown.push(`${this.querySelector('.workflow-row-name')?.textContent} of ${rows}`);
  };
  const saved = (name: string, minutesAgo: number): LibraryWorkflow => ({
    id: name,
    name,
    command: name,
    source: 'user',
    createdAt: new Date(Date.now() - minutesAgo * 60_000).toISOString(),
  });
  let workflows = [saved('Apples', 60), saved('Bread', 1)];
  const json = (async () => ({ groups: [{ domain: 'local', workflows }] })) as unknown as ApiGlobal['json'];
  const store = createLibraryStore({ json }, { confirm: async () => false, run: async () => null });
  render(<WorkflowLibraryList store={store} onOpenPublishing={() => {}} />, document.body);
  await store.refresh();
  await vi.waitFor(() => expect(shown).toEqual(['Bread of Apples,Bread']));

  hidden.mockReturnValue(true);
  const tea = saved('Tea', 0);
  workflows = [...workflows, tea];
  await store.refresh();
  await vi.waitFor(() => expect(document.body.textContent).toContain('Tea'));
  // Its test has run.
  workflows = [...workflows.slice(0, 2), { ...tea, lastRunAt: new Date().toISOString() }];
  hidden.mockReturnValue(false);
  await store.refresh();
  await vi.waitFor(() => expect(shown.slice(1)).toEqual(['Tea of Tea,Apples,Bread']));
});
