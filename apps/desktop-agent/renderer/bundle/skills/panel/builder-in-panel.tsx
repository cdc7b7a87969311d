import type { PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { feature } from '../../core/registry.ts';
import { AgentBuilderForm } from '../builder/agent-builder-form.tsx';

interface BuilderInPanelProps {
  readonly builder: NonNullable<PanelDescriptor['builder']>;
  readonly isDisabled: boolean;
}

/** The form of a draft beside the conversation about it. */
export function BuilderInPanel({ builder, isDisabled }: BuilderInPanelProps) {
  const agents = feature('personalAgents');
  const { activeDraft, busy, error } = useObservableStore(agents);
  const { id } = builder.draft;

  /** Makes an operation on this draft, which must be the open one for that. */
  const onDraft =
    <Given extends readonly unknown[], Result>(work: (...given: Given) => Result | Promise<Result>) =>
    async (...given: Given) => {
      await agents.select(id);
      return work(...given);
    };

  return (
    <AgentBuilderForm
      draft={activeDraft?.id === id ? activeDraft : builder.draft}
      busy={busy || isDisabled}
      error={error}
      onUpdate={onDraft(agents.update)}
      onLeave={agents.leave}
      onSave={onDraft(agents.save)}
      onPreview={onDraft(agents.preview)}
      onDiscard={builder.onDiscard}
    />
  );
}
