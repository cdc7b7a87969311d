import type { PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';
import { createObservableStore, useObservableStore } from '../../core/observable-store.ts';

/**
 * What stands half-written in the agents' panels. A panel goes when its tab does, and a search draws it anew; this stays
 * until it is applied or discarded.
 */
const drafts = createObservableStore<Readonly<Record<string, unknown>>>({});

/** One draft of a task's panel. `change` works on the newest, also after the panel is gone. */
export function usePanelDraft<Draft>({ taskId, agentName }: PanelDescriptor, name: string) {
  const key = JSON.stringify([taskId, agentName, name]);
  const draft = useObservableStore(drafts)[key] as Draft | undefined;

  function change(next: (draft: Draft | undefined) => Draft | undefined): void {
    const { [key]: before, ...others } = drafts.snapshot();
    const after = next(before as Draft | undefined);
    drafts.replace(after === undefined ? others : { ...others, [key]: after });
  }

  return [draft, change] as const;
}
