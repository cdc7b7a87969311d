import { pluralize } from '#shared/text/pluralize.ts';
import { Button } from '../../core/controls/button.tsx';
import { BrowserProfileSelect } from './browser-profile-select.tsx';
import { actionLabel, needsAction, stateLabel, stepName } from './progress-texts.ts';
import { isSettled, type SetupStep } from './setup-runner.ts';

/** The passwords of all browsers, in the progress card. */
export function PasswordSteps(props: {
  readonly steps: readonly SetupStep[];
  readonly chosen: readonly SetupStep[];
  readonly running: boolean;
  /** The first step of the whole setup that is left. */
  readonly next: SetupStep | undefined;
  readonly onChoose: (ids: readonly string[]) => void;
  readonly onImport: (ids: readonly string[]) => void;
  readonly onContinue: (step: SetupStep) => void;
  readonly onDone: () => void;
}) {
  const { steps, chosen, running, next, onChoose, onImport, onContinue, onDone } = props;
  const isSeveral = steps.length > 1;
  const [only] = steps;
  const shown = (running && steps.find(({ state }) => state === 'running')) || only;
  const open = chosen.filter(needsAction);
  const withFiles = running
    ? []
    : open.filter(({ requiresFile, exportSteps }) => requiresFile && exportSteps);
  const isOver = !running && (next === undefined || (chosen.length > 0 && chosen.every(isSettled)));
  const hasFailed = chosen.some(({ state }) => state === 'error' || state === 'partial');
  const name = running
    ? 'Importing…'
    : hasFailed
      ? 'Retry passwords'
      : isSeveral || !only
        ? 'Import passwords'
        : actionLabel(only);
  return (
    <>
      {isSeveral ? (
        <BrowserProfileSelect
          label="Browsers for passwords"
          compact
          disabled={running}
          options={steps.map((step) => ({
            id: step.id,
            label: step.groupLabel ?? step.label,
            status: step.canceled ? 'Pending' : stateLabel(step),
          }))}
          selectedIds={chosen.map(({ id }) => id)}
          onChange={onChoose}
        />
      ) : (
        shown && !isOver && <p>{shown.message}</p>
      )}
      {isSeveral && open.some(({ requiresFile }) => requiresFile) && (
        <p>
          For{' '}
          {open
            .filter(({ requiresFile }) => requiresFile)
            .map(({ groupLabel }) => groupLabel)
            .join(', ')}
          , export passwords as CSV files first. You’ll choose each exported file next.
        </p>
      )}
      {withFiles.map((step) => (
        <div key={step.id}>
          {isSeveral && <strong>{step.groupLabel}</strong>}
          <ExportSteps steps={step.exportSteps} />
        </div>
      ))}
      {!running &&
        chosen
          .filter((step) => isSettled(step) || (isSeveral && step.state === 'error'))
          .map((step) => (
            <p key={step.id}>
              <strong>{step.groupLabel}</strong> {step.message}
            </p>
          ))}
      {!running && next && chosen.length === 0 && <p>Choose a browser to import its passwords.</p>}
      <div className="ui-actions">
        {(running || open.length > 0) && (
          <Button
            variant="primary"
            size="compact"
            disabled={running || open.length === 0}
            onClick={() => onImport(chosen.map(({ id }) => id))}
          >
            {name}
          </Button>
        )}
        {isOver &&
          (next ? (
            <Button
              size="compact"
              aria-label={`Continue with ${stepName(next)}`}
              onClick={() => onContinue(next)}
            >
              Continue
            </Button>
          ) : (
            <Button size="compact" onClick={onDone}>
              Done
            </Button>
          ))}
      </div>
      <span className="visually-hidden" aria-live="polite">
        {pluralize(steps.filter(({ state }) => state === 'complete').length, 'browser')} finished.
      </span>
    </>
  );
}

export function ExportSteps({ steps = [] }: { readonly steps?: readonly string[] | undefined }) {
  return (
    <ol>
      {steps.map((step) => (
        <li key={step}>{step}</li>
      ))}
    </ol>
  );
}
