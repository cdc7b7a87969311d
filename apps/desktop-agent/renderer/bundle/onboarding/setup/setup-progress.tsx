import { ChevronDown, Minus, X } from 'lucide-preact';
import type { RefObject } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { BrandMark } from '../../core/controls/brand-mark.tsx';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { useHeightOnPage } from '../../core/height-on-page.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { accountIdentity } from '../../settings/contract.ts';
import { ExportSteps, PasswordSteps } from './password-steps.tsx';
import {
  actionLabel,
  groupHeading,
  needsAction,
  stateLabel,
  statusLine,
  stepName,
  visibleGroups,
} from './progress-texts.ts';
import './setup-progress.css';
import { type BrowserSetupJobs, isSettled, type SetupGroup, type SetupStep } from './setup-runner.ts';

const CHECK_MS = 100;
const ADVANCE_MS = 3000;
/** The step once the email is verified. It takes the place of where the verification link lies. */
const VERIFIED = { staysOpen: false, message: 'Your email is verified.', completeStatus: 'Verified' };

/** Stays on screen after the welcome for as long as there are setup jobs to tell of. */
export function BrowserSetupProgress({ jobs }: { readonly jobs: BrowserSetupJobs }) {
  const { steps } = useObservableStore(jobs);
  return steps.length > 0 ? <SetupCard jobs={jobs} /> : null;
}

function SetupCard({ jobs }: { readonly jobs: BrowserSetupJobs }) {
  const progress = useObservableStore(jobs);
  const { running } = progress;
  const isVerified = useVerification(progress.steps.some(({ staysOpen }) => staysOpen));
  const steps = progress.steps.map((step) =>
    step.staysOpen && isVerified ? { ...step, ...VERIFIED } : step,
  );
  const card = useRef<HTMLElement>(null);
  useHeightOnPage('--setup-progress-height', card);
  const [isExpanded, setExpanded] = useState(false);
  const [isMinimized, setMinimized] = useState(false);
  const [chosenKey, setChosenKey] = useState('');
  const [chosenPasswords, setChosenPasswords] = useState<readonly string[] | null>(null);

  const groups = visibleGroups(steps);
  const importing = steps.find(({ state }) => state === 'running');
  const passwordGroup = groups.find(({ kind }) => kind === 'passwords');
  const autoKey =
    importing?.kind === 'passwords' && importing.startWithImport ? (passwordGroup?.key ?? '') : '';
  const wantsPasswords = passwordGroup?.steps.some(
    ({ startWithImport, state }) =>
      startWithImport && ['running', 'permission', 'error', 'partial'].includes(state),
  );
  const key = autoKey || chosenKey || (wantsPasswords && passwordGroup?.key);
  const place = Math.max(
    0,
    groups.findIndex((group) => group.key === key),
  );
  const group = groups[place];
  const next = groups[place + 1];
  const open = steps.filter(needsAction);

  const passwordSteps = passwordGroup?.steps ?? [];
  const firstPassword = passwordSteps.find(needsAction) ?? passwordSteps[0];
  const passwords = chosenPasswords
    ? passwordSteps.filter(({ id }) => chosenPasswords.includes(id))
    : [firstPassword ?? []].flat();

  function goTo(wanted: SetupGroup | undefined, expanded = true): void {
    if (!wanted) return;
    setChosenKey(wanted.key);
    setExpanded(expanded);
  }

  /** Shows the step itself: one of passwords needs no list of steps. */
  function goToStep(step: SetupStep): void {
    const isPasswords = step.kind === 'passwords';
    if (isPasswords) setChosenPasswords([step.id]);
    goTo(
      groups.find(({ steps: listed }) => listed.includes(step)),
      !isPasswords,
    );
  }

  function leaveWarning(step: SetupStep): void {
    jobs.acknowledge(step.id);
    goTo(next, false);
  }

  /** Closes the card. What is left to do is put aside first; on the minimized card it is given up. */
  function dismiss(): void {
    if (open.length > 0 && !isMinimized) {
      setMinimized(true);
      return;
    }
    setExpanded(false);
    jobs.dismiss();
  }

  // Passwords that are imported by themselves come to the front, and give way to what is left.
  const wasAuto = useRef('');
  useEffect(() => {
    if (autoKey) {
      wasAuto.current = autoKey;
      goTo(passwordGroup, false);
    } else if (wasAuto.current && passwordSteps.every(isSettled)) {
      wasAuto.current = '';
      goTo(groups.find(({ kind, steps: listed }) => kind !== 'passwords' && listed.some(needsAction)));
    }
  }, [autoKey]);

  const isDone =
    group?.kind !== 'passwords' &&
    group?.steps.every((step) => isSettled(step) && !needsAction(step) && !step.staysOpen);
  const mayEnd = !running && open.length === 0;
  const isWaiting = isDone === true && !isExpanded && (next !== undefined || mayEnd);
  useIdleMoment(card, isWaiting ? group?.key : undefined, () => (next ? goTo(next, false) : jobs.dismiss()));

  if (!group) return null;
  const status = statusLine({ steps, running }, group, passwords);
  return (
    <section
      ref={card}
      className={classNames('onboarding-setup-progress ui-card', isMinimized && 'is-minimized')}
      aria-label="Browser setup"
    >
      <header>
        <button
          type="button"
          className="setup-progress-title"
          aria-label="Browser setup: setup details"
          aria-expanded={isExpanded && !isMinimized}
          onClick={() => (isMinimized ? setMinimized(false) : setExpanded(!isExpanded))}
        >
          <BrandMark />
          <strong>Browser setup</strong>
        </button>
        <span role={status.isAlert ? 'alert' : 'status'} title={status.detail}>
          {status.text}
        </span>
        <button
          type="button"
          className="ui-icon-button"
          aria-label={isMinimized ? 'Expand browser setup' : 'Minimize browser setup'}
          onClick={() => setMinimized(!isMinimized)}
        >
          {isMinimized ? (
            <ChevronDown size={16} aria-hidden="true" />
          ) : (
            <Minus size={16} aria-hidden="true" />
          )}
        </button>
        {!running && (
          <button
            type="button"
            className="ui-icon-button"
            aria-label="Dismiss setup status"
            title="Dismiss"
            onClick={dismiss}
          >
            <X size={16} aria-hidden="true" />
          </button>
        )}
      </header>
      {!isMinimized && !isExpanded && group.kind === 'passwords' && (
        <PasswordSteps
          steps={group.steps}
          chosen={passwords}
          running={running}
          next={open[0]}
          onChoose={setChosenPasswords}
          onImport={(ids) => {
            setChosenPasswords(ids);
            void jobs.retryPasswords(ids);
          }}
          onContinue={goToStep}
          onDone={jobs.dismiss}
        />
      )}
      {!isMinimized && !isExpanded && group.kind !== 'passwords' && (
        <GroupSummary group={group} running={running} onRetry={jobs.retry} onContinue={leaveWarning} />
      )}
      {!isMinimized && isExpanded && (
        <>
          <div className="setup-progress-heading">
            <h3>{group.kind === 'passwords' ? 'Import passwords' : groupHeading(group)}</h3>
            <small>
              Step {place + 1} of {groups.length}
            </small>
          </div>
          <ul className="setup-progress-steps" aria-label={`${group.label} setup steps`}>
            {group.steps.map((step) => (
              <StepRow
                key={step.id}
                step={step}
                running={running}
                onRetry={() => jobs.retry(step.id)}
                onSkip={() => jobs.skip(step.id)}
                onContinue={() => leaveWarning(step)}
              />
            ))}
          </ul>
          <nav className="ui-actions" aria-label="Setup steps">
            <Button
              variant="quiet"
              size="compact"
              aria-label="Previous setup step"
              disabled={place === 0}
              onClick={() => goTo(groups[place - 1])}
            >
              Back
            </Button>
            {next ? (
              <Button size="compact" aria-label="Next setup step" onClick={() => goTo(next)}>
                Next
              </Button>
            ) : (
              <Button
                size="compact"
                aria-label="Finish setup review"
                disabled={running}
                onClick={() =>
                  open[0]
                    ? goTo(groups.find(({ steps: listed }) => listed.some(needsAction)))
                    : jobs.dismiss()
                }
              >
                {open.length > 0 ? 'Review remaining' : 'Done'}
              </Button>
            )}
          </nav>
        </>
      )}
    </section>
  );
}

/** Whether the person came back from the verification link, which they open in a tab or another browser. */
function useVerification(isAwaited: boolean): boolean {
  const [isVerified, setVerified] = useState(false);
  useEffect(() => {
    if (!isAwaited || isVerified) return;
    const look = async () => setVerified((await accountIdentity.load())?.verified === true);
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [isAwaited, isVerified]);
  return isVerified;
}

function GroupSummary(props: {
  readonly group: SetupGroup;
  readonly running: boolean;
  readonly onRetry: (id: string) => void;
  readonly onContinue: (step: SetupStep) => void;
}) {
  const { group, running, onRetry, onContinue } = props;
  const step = running ? undefined : group.steps.find(needsAction);
  const [first] = group.steps;
  if (!step) {
    const isComplete = first?.state === 'complete';
    const isBookmarks = group.kind === 'bookmarks';
    const tellsItself = first?.state === 'running' || (isComplete && !isBookmarks);
    return (
      <div aria-live="polite">
        <p>{tellsItself ? first.message : groupHeading(group)}</p>
        {/* How many, as there may be more than can be brought over. */}
        {isComplete && isBookmarks && !first.empty && <p>{first.message}</p>}
      </div>
    );
  }
  return (
    <>
      <p>{step.message}</p>
      <div className="ui-actions">
        {step.kind === 'bookmarks' && step.state === 'partial' && (
          <Button
            size="compact"
            aria-label="Continue with imported bookmarks"
            onClick={() => onContinue(step)}
          >
            Continue
          </Button>
        )}
        <Button size="compact" onClick={() => onRetry(step.id)}>
          {actionLabel(step)}
        </Button>
      </div>
    </>
  );
}

function StepRow(props: {
  readonly step: SetupStep;
  readonly running: boolean;
  readonly onRetry: () => void;
  readonly onSkip: () => void;
  readonly onContinue: () => void;
}) {
  const { step, running, onRetry, onSkip, onContinue } = props;
  const [showsHelp, setShowsHelp] = useState(false);
  const canAct = !running && (needsAction(step) || step.state === 'partial');
  const isWarning = step.kind === 'bookmarks' && step.state === 'partial';
  const help = step.state === 'permission' && !step.requiresFile ? step.permissionHelp : undefined;
  return (
    <li>
      <strong>{stepName(step)}</strong> <small>{stateLabel(step)}</small>
      <p>{step.state === 'pending' ? 'Waiting for the current step to finish.' : step.message}</p>
      {canAct && step.requiresFile && <ExportSteps steps={step.exportSteps} />}
      {canAct && (
        <div className="ui-actions">
          {help && (
            <Button
              variant="quiet"
              size="compact"
              aria-label={help.summary}
              aria-expanded={showsHelp}
              onClick={() => setShowsHelp(!showsHelp)}
            >
              Why?
            </Button>
          )}
          {isWarning ? (
            <Button
              variant="quiet"
              size="compact"
              aria-label="Continue with imported bookmarks"
              onClick={onContinue}
            >
              Continue
            </Button>
          ) : (
            <Button
              variant="quiet"
              size="compact"
              aria-label={`Skip ${step.label.toLowerCase()}`}
              onClick={onSkip}
            >
              Not now
            </Button>
          )}
          <Button size="compact" onClick={onRetry}>
            {actionLabel(step)}
          </Button>
        </div>
      )}
      {help && showsHelp && <p>{help.description}</p>}
    </li>
  );
}

/** Calls back once for each thing that waits for it, when the person has left the card alone for a while. */
function useIdleMoment(
  card: RefObject<HTMLElement | null>,
  waiting: string | undefined,
  act: () => void,
): void {
  const latest = useRef(act);
  latest.current = act;
  const pointer = useRef({ x: -1, y: -1 });
  useEffect(() => {
    const follow = ({ clientX: x, clientY: y }: PointerEvent) => {
      pointer.current = { x, y };
    };
    window.addEventListener('pointermove', follow, { passive: true });
    return () => window.removeEventListener('pointermove', follow);
  }, []);
  useEffect(() => {
    if (waiting === undefined) return;
    let quietMs = 0;
    const timer = setInterval(() => {
      const element = card.current;
      if (!element) return;
      const { left, right, top, bottom } = element.getBoundingClientRect();
      const { x, y } = pointer.current;
      const isOver = x >= left && x <= right && y >= top && y <= bottom;
      const isHidden = document.hidden || getComputedStyle(element).display === 'none';
      const isBusy = isHidden || isOver || element.contains(document.activeElement);
      quietMs = isBusy ? 0 : quietMs + CHECK_MS;
      if (quietMs < ADVANCE_MS) return;
      clearInterval(timer);
      latest.current();
    }, CHECK_MS);
    return () => clearInterval(timer);
  }, [waiting]);
}
