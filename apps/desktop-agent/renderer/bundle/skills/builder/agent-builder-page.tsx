import { ArrowLeft, Check } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { errorMessage } from '#shared/coded-error.ts';
import type {
  AgentBuilderPageFeature,
  AgentBuilderView,
  SavedAgentView,
} from '../../../contracts/skills/personal-agents.ts';
import { Button } from '../../core/controls/button.tsx';
import { mountStore } from '../../core/mount.tsx';
import { AgentAvatar } from '../agents/agent-icon.tsx';
import { currentAgentRevision, personalAgentName } from '../agents/agent-records.ts';
import { AgentBuilderForm } from './agent-builder-form.tsx';

/** The page on which an agent is built, and then shown. */
export function createAgentBuilderPage(): AgentBuilderPageFeature {
  const page = mountStore<{ readonly view: AgentBuilderView | null }>(
    'agent-builder-page-root',
    { view: null },
    ({ view }) =>
      view && (
        <section className="agent-builder-page" aria-label="Agent Builder">
          <AgentBuilderContent view={view} />
        </section>
      ),
  );
  return {
    render: (view = null) => void page.patch({ view }),
    clear: () => void page.patch({ view: null }),
    current: () => page.snapshot().view,
  };
}

function AgentBuilderContent({ view }: { readonly view: AgentBuilderView }) {
  if ('builder' in view) return <AgentBuilderForm {...view.builder} />;
  if ('saved' in view) return <SavedAgentDetails {...view.saved} />;
  return (
    <div className="agent-gone">
      <h1>This draft is no longer available</h1>
      <p>It may have been saved or discarded. You can find saved agents in your agent library.</p>
      <Button type="button" variant="primary" onClick={() => void view.unavailable.onViewAll()}>
        View all agents
      </Button>
    </div>
  );
}

function SavedAgentDetails({ agent, onStart, onEdit, onViewAll }: SavedAgentView) {
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const revision = currentAgentRevision(agent);
  const { description, instructions, boundaries, starters = [] } = revision?.profile ?? {};

  async function run(action: () => unknown): Promise<void> {
    setBusy(true);
    setError('');
    try {
      await action();
    } catch (failure) {
      setError(errorMessage(failure) || String(failure));
    }
    setBusy(false);
  }

  return (
    <div className="agent-saved">
      <nav aria-label="Agent navigation">
        <Button type="button" disabled={isBusy} onClick={() => run(onViewAll)}>
          <ArrowLeft size={16} aria-hidden="true" />
          View all agents
        </Button>
        <span role="status" className="pill is-complete">
          <Check size={14} aria-hidden="true" />
          Agent saved
        </span>
      </nav>
      <header>
        <AgentAvatar icon={revision?.icon || 'spark'} color={revision?.color || 'violet'} />
        <small>Your agent · Ready to use</small>
        <h1>{personalAgentName(agent)}</h1>
        <p>{description}</p>
        <div className="ui-actions">
          <Button type="button" variant="primary" disabled={isBusy} onClick={() => run(() => onStart())}>
            Start chat
          </Button>
          <Button type="button" disabled={isBusy} onClick={() => run(onEdit)}>
            Edit agent
          </Button>
        </div>
        {error && (
          <p role="alert" className="agent-error">
            {error}
          </p>
        )}
      </header>
      {starters.length > 0 && (
        <section>
          <h2>A few ways to get started</h2>
          <p>Start a chat with one of these prompts.</p>
          <ul>
            {starters.map((starter) => (
              <li key={starter}>
                <Button type="button" disabled={isBusy} onClick={() => run(() => onStart(starter))}>
                  {starter}
                </Button>
              </li>
            ))}
          </ul>
        </section>
      )}
      <section aria-label="Agent configuration">
        <details>
          <summary>How it works</summary>
          <p>{instructions}</p>
        </details>
        <details>
          <summary>Boundaries</summary>
          <p>{boundaries}</p>
        </details>
      </section>
    </div>
  );
}
