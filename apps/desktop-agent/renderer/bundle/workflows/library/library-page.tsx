import { CircleDot, Sparkles } from 'lucide-preact';
import { render } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import type { LibraryHandlers, WorkflowLibraryFeature } from '../../../contracts/workflows/library.ts';
import { requestPolicy } from '../../../page/utilities/request-policy.ts';
import { Button } from '../../core/controls/button.tsx';
import { flushSync } from '../../core/flush-sync.ts';
import { PreferencesPageHeader } from '../../settings/contract.ts';
import { WorkflowBuilder } from '../builder/builder-dialog.tsx';
import { NEW_AUTOMATION, workflowInspector } from '../inspector/inspector-dialog.tsx';
import { AgentsRequestPanel } from '../request-panel.tsx';
import { WorkflowLibraryList } from './library-list.tsx';
import { createLibraryStore, type LibraryStore } from './library-store.ts';
import './library.css';

/** The Automations page. It is drawn when it is first shown. */
export function createWorkflowLibrary(root: HTMLElement | null): WorkflowLibraryFeature {
  let store: LibraryStore | undefined;
  return {
    show(handlers) {
      store ??= createLibraryStore(window.OrvanApi, handlers);
      const page = <WorkflowsPanel store={store} handlers={handlers} />;
      if (root) flushSync(() => render(page, root));
      // The templates and the actions come with the policy, which a new profile doesn't have yet.
      void store.refresh().then(requestPolicy).then(store.refresh);
    },
    refresh: async () => store?.refresh(),
  };
}

function WorkflowsPanel({ store, handlers }: { store: LibraryStore; handlers: LibraryHandlers }) {
  const [isBuilding, setBuilding] = useState(false);

  // Automations are run and saved in other tabs.
  useEffect(() => window.orvanBrowser?.onWorkflowsChanged?.(store.refresh), []);
  // The templates may be others by now.
  useEffect(() => {
    const look = () => document.hidden || store.refresh();
    document.addEventListener('visibilitychange', look);
    return () => document.removeEventListener('visibilitychange', look);
  }, []);

  function describe(): void {
    setBuilding(false);
    workflowInspector().open(NEW_AUTOMATION, { openEditor: true });
  }

  return (
    <div id="workflows-panel" className="settings-stack workflows-panel">
      <PreferencesPageHeader
        title="Automations"
        description="Work you can run again without explaining every step."
      />
      <section className="ui-card workflow-create" aria-labelledby="workflow-create-title">
        <header>
          <small>New automation</small>
          <h2 id="workflow-create-title">Create a repeatable task</h2>
          <p>Describe your rules and outcome, then review and test the automation.</p>
        </header>
        <div className="workflow-create-choices">
          <button type="button" id="workflow-start-task" className="is-primary" onClick={describe}>
            <Sparkles aria-hidden="true" />
            <strong>Describe an automation</strong>
            <span>Choose apps, set rules, and review the steps before running.</span>
          </button>
          {handlers.record && (
            <button type="button" id="workflow-record-browser" onClick={handlers.record}>
              <CircleDot aria-hidden="true" />
              <strong>Record browser steps</strong>
              <span>Demonstrate a task in your signed-in browser.</span>
            </button>
          )}
        </div>
        <p className="workflow-create-advanced">
          <small>Advanced</small>
          <Button type="button" size="compact" id="workflow-compose-skills" onClick={() => setBuilding(true)}>
            Build step by step
          </Button>
          Choose actions and connect their inputs and results.
        </p>
      </section>
      <WorkflowLibraryList store={store} onOpenPublishing={handlers.openPublishing} />
      <AgentsRequestPanel kind="automation" requestId="request-automation" onRequest={handlers.request} />
      {isBuilding && (
        <WorkflowBuilder onDescribe={describe} onClose={() => setBuilding(false)} onSaved={store.refresh} />
      )}
    </div>
  );
}
