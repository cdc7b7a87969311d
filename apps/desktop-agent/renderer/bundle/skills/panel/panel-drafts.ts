import { useEffect } from 'preact/hooks';
import type { PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';
import { createObservableStore, useObservableStore } from '../../core/observable-store.ts';
import { unsentForms } from '../../core/unsent-fields.ts';

/**
 * What stands half-written in the agents' panels. A panel goes when its tab does, and a search draws it anew; this stays
 * until it is applied or discarded. Texts also outlive the application.
 */
const drafts = createObservableStore<Readonly<Record<string, unknown>>>({});

/** One draft of a task's panel. `change` works on the newest, also after the panel is gone. */
export function usePanelDraft<Draft>(panel: PanelDescriptor, name: string) {
  const { taskId, agentName, keepsDrafts = false } = panel;
  const form = `panel ${JSON.stringify([taskId, agentName])} `;
  const key = form + name;
  const draft = useObservableStore(drafts)[key] as Draft | undefined;

  function change(next: (draft: Draft | undefined) => Draft | undefined): Draft | undefined {
    const { [key]: before, ...others } = drafts.snapshot();
    const after = next(before as Draft | undefined);
    const all = after === undefined ? others : { ...others, [key]: after };
    drafts.replace(all);
    const texts = Object.entries(all).filter(
      (entry): entry is [string, string] => entry[0].startsWith(form) && typeof entry[1] === 'string',
    );
    if (keepsDrafts) unsentForms.keep(form, Object.fromEntries(texts));
    return after;
  }

  async function readKept(): Promise<void> {
    const { [key]: text } = await unsentForms.read(form);
    if (text !== undefined && !(key in drafts.snapshot())) drafts.patch({ [key]: text });
  }
  useEffect(() => {
    if (keepsDrafts && draft === undefined) void readKept();
  }, [key, keepsDrafts]);

  return [draft, change] as const;
}
