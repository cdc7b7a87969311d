import { useEffect, useRef } from 'preact/hooks';
import type { InspectedWorkflow, WorkflowInspectorFeature } from '../../../contracts/workflows/library.ts';
import { Button } from '../../core/controls/button.tsx';
import { mountStore } from '../../core/mount.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { feature } from '../../core/registry.ts';
import { filledFields, unsentForms } from '../../core/unsent-fields.ts';
import { WorkflowSheet } from '../workflow-sheet.tsx';
import { createInspection, type Inspection } from './inspection.ts';
import {
  type ContextRow,
  draftContext,
  isUnrecordedUserWorkflow,
  type StepView,
  workflowDescriptionLine,
  workflowInspectorContext,
  workflowInspectorSteps,
  workflowInstruction,
  workflowSourceLabel,
} from './inspector-view.ts';
import './inspector.css';

export const NEW_AUTOMATION: InspectedWorkflow = { source: 'new', name: 'New automation' };
export const workflowInspector = () => feature('workflowInspector');

const formOf = ({ id = '' }: InspectedWorkflow) => `automation ${id}`;

const HELP =
  'Describe the outcome, apps, filters, rules, and output. For example: “Compare teams instead of individuals” or “Use the last completed sprint.” Review changes to update the executable steps. Connections are checked when you run.';
const RECORDED_HELP =
  'The browser steps stay as you showed them: to change those, record them again. What you describe here is done by the actions of your apps instead.';
const NO_STEPS: StepView = {
  title: 'No steps yet',
  detail: 'Describe what you want below, then review the generated steps.',
};

/** Shows what one automation will do, and lets its instructions be rewritten. */
export function createWorkflowInspector(): WorkflowInspectorFeature {
  const shown = mountStore<{ inspection: Inspection | null }>(
    'workflow-inspector-root',
    { inspection: null },
    ({ inspection }) => inspection && <WorkflowInspectorDialog inspection={inspection} />,
  );
  let handlers: Parameters<WorkflowInspectorFeature['configure']>[0] | undefined;
  return {
    configure(given) {
      handlers = given;
    },
    async open(workflow, { openEditor = false } = {}) {
      const form = formOf(workflow);
      const { command: unsaved } = await unsentForms.read(form);
      if (!handlers) return;
      const close = () => shown.snapshot().inspection === inspection && shown.patch({ inspection: null });
      const keep = (command: string) => unsentForms.keep(form, filledFields({ command }));
      const sources = { ...handlers, api: window.OrvanApi, close, keep };
      const inspection: Inspection = createInspection(workflow, openEditor, sources, unsaved);
      shown.patch({ inspection });
    },
    async forgetInstructions(saved) {
      for (const form of [formOf(NEW_AUTOMATION), formOf(saved)]) {
        const { command } = await unsentForms.read(form);
        // The next one may be in the making.
        if (command?.trim() === workflowInstruction(saved)) unsentForms.keep(form, {});
      }
    },
  };
}

function WorkflowInspectorDialog({ inspection }: { readonly inspection: Inspection }) {
  const { workflow, command, editorOpen, draft, shownDraft, isTurnedDown, isReviewing, isSaving, status } =
    useObservableStore(inspection.state);
  const editor = useRef<HTMLTextAreaElement>(null);
  useEffect(() => void (editorOpen && editor.current?.focus()), [editorOpen]);

  const instruction = workflowInstruction(workflow);
  const isOwn = workflow.source === 'user';
  /** Whether no steps are planned yet. Before that there is nothing to show, test or save. */
  const isNew = workflow.source === 'new' && !shownDraft;
  const isRecorded = Boolean(workflow.recording) && !shownDraft;
  const isCompact = isUnrecordedUserWorkflow(workflow) && !shownDraft;
  const isBlocked = command.trim() === '' || isReviewing;
  const isUnchanged = isOwn && command.trim() === instruction && !draft;
  const { name, command: request } = shownDraft ?? workflow;

  return (
    <WorkflowSheet
      eyebrow={
        shownDraft
          ? `Draft · version ${shownDraft.authoring?.revision}`
          : isNew
            ? undefined
            : workflowSourceLabel(workflow)
      }
      title={name || request || 'Automation steps'}
      description={workflowDescriptionLine(workflow)}
      closeLabel="Close automation inspector"
      onClose={inspection.close}
    >
      <ContextRows
        rows={shownDraft ? draftContext(shownDraft) : workflowInspectorContext(workflow)}
        onWebsite={inspection.changeWebsite}
      />
      {isUnrecordedUserWorkflow(workflow) && (
        <section className="workflow-instruction">
          <h3>Instruction</h3>
          <p>{instruction}</p>
        </section>
      )}
      {isCompact ? (
        <div>
          <Button variant="primary" disabled={isBlocked} onClick={inspection.run}>
            Run automation
          </Button>
        </div>
      ) : isNew ? null : (
        <WorkflowStepList steps={workflowInspectorSteps(shownDraft ?? workflow)} />
      )}
      <details
        className="workflow-editor"
        open={editorOpen}
        onToggle={(event) => inspection.state.patch({ editorOpen: event.currentTarget.open })}
      >
        <summary>
          {isNew ? (
            <strong>What should it do?</strong>
          ) : (
            <>
              <strong>{editorOpen ? 'Editing instructions' : 'Edit instructions'}</strong>{' '}
              <small>
                {editorOpen && isOwn ? 'Update the saved instruction' : 'Change what this automation does'}
              </small>
            </>
          )}
        </summary>
        <div>
          {isRecorded && <small>{RECORDED_HELP}</small>}
          <textarea
            ref={editor}
            className="ui-field"
            aria-label="Instructions"
            rows={9}
            maxLength={12_000}
            placeholder="Describe the outcome, apps, rules, and output you want."
            value={command}
            onInput={(event) => inspection.changeCommand(event.currentTarget.value)}
          />
          {!isRecorded && <small>{HELP}</small>}
          <div className="ui-actions">
            <div role="status">{status}</div>
            <Button
              variant={isNew ? 'primary' : 'secondary'}
              disabled={isBlocked}
              onClick={inspection.review}
            >
              {isNew ? 'Plan the steps' : 'Review changes'}
            </Button>
            {!isNew && (
              <>
                <Button disabled={isBlocked} onClick={inspection.run}>
                  Test changes
                </Button>
                <Button
                  variant="primary"
                  disabled={isBlocked || isUnchanged || isTurnedDown || isSaving}
                  onClick={inspection.save}
                >
                  {isOwn ? 'Save changes' : 'Save as my automation'}
                </Button>
              </>
            )}
          </div>
        </div>
      </details>
    </WorkflowSheet>
  );
}

function ContextRows({ rows, onWebsite }: { rows: readonly ContextRow[]; onWebsite(url: string): unknown }) {
  if (rows.length === 0) return null;
  return (
    <section aria-label="Automation context">
      <dl className="workflow-facts">
        {rows.map(({ label, value, editable }) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd title={editable ? undefined : value}>
              {editable ? (
                <input
                  type="url"
                  className="ui-field"
                  aria-label="Website URL"
                  spellcheck={false}
                  pattern="https?://.+"
                  defaultValue={value}
                  onChange={({ currentTarget: field }) => field.reportValidity() && onWebsite(field.value)}
                />
              ) : (
                value
              )}
            </dd>
          </div>
        ))}
      </dl>
    </section>
  );
}

function WorkflowStepList({ steps }: { readonly steps: readonly StepView[] }) {
  return (
    <section className="workflow-steps">
      <div className="workflow-sheet-row">
        <div>
          <h3>Automation steps</h3>
          <p>What this automation will do</p>
          <p>Runs when you press Run.</p>
        </div>
        <span className="pill">{steps.length === 1 ? '1 stage' : `${steps.length} stages`}</span>
      </div>
      <ol>
        {(steps.length > 0 ? steps : [NO_STEPS]).map(({ title, detail, inputs = [] }, index) => (
          <li key={`${index}:${title}`}>
            <span className="workflow-step-number">{index + 1}</span>
            <div>
              <strong>{title}</strong>
              <p>{detail}</p>
              {inputs.length > 0 && (
                <details>
                  <summary>Rules and inputs</summary>
                  <dl className="workflow-facts">
                    {inputs.map(({ name, value }) => (
                      <div key={name}>
                        <dt>{name}</dt>
                        <dd>{value}</dd>
                      </div>
                    ))}
                  </dl>
                </details>
              )}
            </div>
          </li>
        ))}
      </ol>
    </section>
  );
}
