import { useEffect, useRef, useState } from 'preact/hooks';
import { errorMessage } from '#shared/coded-error.ts';
import type { ListedSkill } from '#shared/skills/contract.ts';
import { requestPolicy } from '../../../page/utilities/request-policy.ts';
import { brandText } from '../../core/brand-text.ts';
import { Button } from '../../core/controls/button.tsx';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { Select } from '../../core/controls/select.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { workflowRiskLabel } from '../risk-label.ts';
import { WorkflowSheet } from '../workflow-sheet.tsx';
import {
  type BuilderStep,
  composedWorkflowDefinition,
  workflowComposerMappingRows,
} from './composed-definition.ts';
import { emptyStep, forgetUnsaved, takeUpUnsaved, unsaved } from './unsaved-steps.ts';
import './builder.css';

interface BuilderProps {
  readonly onDescribe: () => void;
  readonly onClose: () => void;
  readonly onSaved: () => unknown;
}

/** "Build step by step": one action for each step, and where each of its inputs comes from. */
export function WorkflowBuilder({ onDescribe, onClose, onSaved }: BuilderProps) {
  /** Null while they load. */
  const [skills, setSkills] = useState<readonly ListedSkill[] | null>(null);
  const [loadError, setLoadError] = useState('');
  const draft = useObservableStore(unsaved);
  const { name, steps } = draft;
  const [error, setError] = useState('');
  const [isSaving, setSaving] = useState(false);
  const nameField = useRef<HTMLInputElement>(null);

  useEffect(() => {
    nameField.current?.focus();
    const loading = requestPolicy()
      .then(() => window.OrvanApi.json('/api/skills', { cache: 'no-store' }))
      .then(({ registry }) => registry.skills);
    takeUpUnsaved(loading)
      .then(() => loading)
      .then(setSkills, (failure) => {
        setLoadError(errorMessage(failure) || 'Could not load available actions.');
        setSkills([]);
      });
  }, []);

  const isEmpty = skills?.length === 0 && !loadError;
  const isReady = skills !== null && !isEmpty;
  const canSave = name.trim() !== '' && steps.every(({ skill }) => skill) && !isSaving;

  function change(changed: BuilderStep[]): void {
    unsaved.patch({ steps: changed.length > 0 ? changed : [emptyStep()] });
    setError('');
  }

  /** Closes the builder and forgets what is in it. Whoever only closes it goes on later. */
  function cancel(): void {
    forgetUnsaved();
    onClose();
  }

  async function save(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (!canSave) return;
    setSaving(true);
    setError('');
    try {
      await window.OrvanApi.json('/api/workflows', {
        method: 'POST',
        body: composedWorkflowDefinition(name, steps),
      });
      if (unsaved.snapshot() === draft) forgetUnsaved();
      // Another builder may be open by now.
      if (nameField.current) onClose();
      onSaved();
    } catch (failure) {
      setError(errorMessage(failure) || 'Could not save the automation.');
      setSaving(false);
    }
  }

  return (
    <WorkflowSheet
      eyebrow="New automation"
      title="Build step by step"
      description={brandText(
        'Combine focused actions into one repeatable task. {{BRAND_NAME}} will ask for shared inputs when the automation runs.',
      )}
      closeLabel="Close automation builder"
      onClose={onClose}
    >
      <section className="workflow-sheet-row workflow-builder-describe">
        <div>
          <h3>Describe your automation</h3>
          <p>
            Tell us the apps, rules, and result you want. Review the generated steps before saving or testing.
          </p>
        </div>
        <Button onClick={onDescribe}>Create from instructions</Button>
      </section>
      <form onSubmit={save}>
        <label>
          Automation name
          <input
            ref={nameField}
            className="ui-field"
            autoComplete="off"
            maxLength={80}
            placeholder="For example, Onboard a new employee"
            value={name}
            onInput={(event) => {
              unsaved.patch({ name: event.currentTarget.value });
              setError('');
            }}
          />
        </label>
        <div className="workflow-sheet-row">
          <div>
            <h3>Steps</h3>
            <p>Each step performs one action. Its result can feed a later step.</p>
          </div>
          <Button type="button" disabled={!isReady} onClick={() => change([...steps, emptyStep()])}>
            Add step
          </Button>
        </div>
        {!skills && <p>Loading available actions…</p>}
        {isEmpty && (
          <div>
            <strong>No actions available</strong>
            <p>Check for an Orvanta update to get the latest supported actions.</p>
          </div>
        )}
        {isReady &&
          steps.map((step, position) => (
            <StepCard
              key={step.id}
              step={step}
              steps={steps}
              position={position}
              skills={skills}
              onChange={change}
            />
          ))}
        {(error || loadError) && (
          <p role="alert" className="workflow-builder-error">
            {error || loadError}
          </p>
        )}
        <footer className="ui-actions">
          <Button type="button" onClick={cancel}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" disabled={!canSave}>
            {isSaving ? 'Saving…' : 'Save automation'}
          </Button>
        </footer>
      </form>
    </WorkflowSheet>
  );
}

interface StepCardProps {
  readonly step: BuilderStep;
  readonly steps: readonly BuilderStep[];
  readonly position: number;
  readonly skills: readonly ListedSkill[];
  readonly onChange: (steps: BuilderStep[]) => void;
}

function StepCard({ step, steps, position, skills, onChange }: StepCardProps) {
  const { id, skill, mappings } = step;
  const number = position + 1;
  const rows = workflowComposerMappingRows(steps, position);
  const others = steps.toSpliced(position, 1);
  const choose = (skillId: string) =>
    onChange(steps.with(position, { id, skill: skills.find((one) => one.id === skillId), mappings: {} }));
  const map = (field: string, value: string) =>
    onChange(steps.with(position, { ...step, mappings: { ...mappings, [field]: value } }));
  const mover = (arrow: string, way: string, to: number) => (
    <Button
      type="button"
      variant="quiet"
      size="compact"
      aria-label={`Move step ${number} ${way}`}
      disabled={!steps[to]}
      onClick={() => onChange(others.toSpliced(to, 0, step))}
    >
      {arrow}
    </Button>
  );

  return (
    <fieldset className="workflow-builder-step" aria-label={`Step ${number}`}>
      <div className="workflow-builder-action">
        <span className="workflow-step-number">{number}</span>
        <Select
          aria-label={`Action for step ${number}`}
          value={skill?.id ?? ''}
          onChange={(event) => choose(event.currentTarget.value)}
        >
          <option value="">Choose an action</option>
          {skills.map((one) => (
            <option key={one.id} value={one.id}>
              {one.provider ? `${one.name} · ${one.provider}` : one.name}
            </option>
          ))}
        </Select>
        {mover('↑', 'up', position - 1)}
        {mover('↓', 'down', position + 1)}
        <Button
          type="button"
          variant="quiet"
          size="compact"
          aria-label={`Remove step ${number}`}
          onClickCapture={dropSecondPress}
          onClick={() => onChange(others)}
        >
          Remove
        </Button>
      </div>
      {!skill && <p>{brandText('Choose the action {{BRAND_NAME}} should run at this stage.')}</p>}
      {skill && (
        <p>
          <span className="pill">{workflowRiskLabel(skill.risk)}</span>{' '}
          <span className="pill">
            {skill.executionPreference?.map((route) => route.toUpperCase()).join(' or ') || 'Connected app'}
          </span>
        </p>
      )}
      {skill && (rows.length > 0 ? <h4>Inputs</h4> : <p>This action needs no input.</p>)}
      {rows.map(({ field, label, isRequired, options, value }) => (
        <label key={field} className="workflow-builder-mapping" htmlFor={`${id}-${field}`}>
          <span>
            {label} {isRequired && <em>Required</em>}
          </span>
          <Select
            id={`${id}-${field}`}
            value={value}
            onChange={(event) => map(field, event.currentTarget.value)}
          >
            {options.map((option) => (
              <option key={option.value} value={option.value}>
                {option.label}
              </option>
            ))}
          </Select>
        </label>
      ))}
    </fieldset>
  );
}
