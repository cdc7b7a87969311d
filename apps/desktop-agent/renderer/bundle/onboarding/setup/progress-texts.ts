// What the progress card says of the steps.
import { pluralize } from '#shared/text/pluralize.ts';
import {
  groupSetupSteps,
  isSettled,
  type SetupGroup,
  type SetupProgress,
  type SetupStep,
  type StepState,
} from './setup-runner.ts';

const STATE_LABELS: Readonly<Record<StepState, string>> = {
  pending: 'Queued',
  running: 'In progress',
  permission: 'Optional',
  error: 'Needs attention',
  partial: 'Imported with warnings',
  complete: 'Done',
  skipped: 'Skipped',
};

export const stateLabel = ({ state, completeStatus }: SetupStep) =>
  (state === 'complete' && completeStatus) || STATE_LABELS[state];

export const stepName = ({ kind, groupLabel, label }: SetupStep) =>
  kind === 'passwords' ? `${groupLabel} passwords` : label;

export const needsAction = ({ state, warningAcknowledged }: SetupStep) =>
  state === 'error' || state === 'permission' || (state === 'partial' && !warningAcknowledged);

export function actionLabel({ state, retryLabel, label, actionLabel: action }: SetupStep): string {
  if (state === 'error' || state === 'partial') return retryLabel ?? `Retry ${label.toLowerCase()}`;
  return action ?? 'Continue';
}

/** The steps that the card shows. Passwords come last, unless one of them is on its way already. */
export function visibleGroups(steps: readonly SetupStep[]): SetupGroup[] {
  const isImporting = steps.some((step) => step.kind === 'bookmarks' && !isSettled(step));
  const hasBegun = steps.some(
    ({ kind, startWithImport, state }) => kind === 'passwords' && startWithImport && state !== 'pending',
  );
  return groupSetupSteps(steps).filter(({ kind }) => kind !== 'passwords' || !isImporting || hasBegun);
}

export function groupHeading({ kind, label, steps }: SetupGroup): string {
  if (kind !== 'bookmarks' || !steps.every(({ state }) => state === 'complete')) return label;
  if (steps.every(({ empty }) => empty)) return `No bookmarks found in ${label}`;
  return steps.some(({ empty }) => empty) ? label : `Bookmarks imported from ${label}`;
}

export interface StatusLine {
  readonly text: string;
  /** Something went wrong. */
  readonly isAlert?: boolean;
  readonly detail?: string;
}

/** What stands beside the card's title. `passwords` are the steps of the password group that are chosen. */
export function statusLine(
  { steps, running }: SetupProgress,
  group: SetupGroup | undefined,
  passwords: readonly SetupStep[],
): StatusLine {
  if (running) {
    const step = steps.find(({ state }) => state === 'running');
    const isPasswords = step?.kind === 'passwords';
    return { text: isPasswords ? `Importing ${step.groupLabel} passwords…` : (step?.label ?? 'Setting up…') };
  }
  const isPasswordGroup = group?.kind === 'passwords';
  const told = isPasswordGroup ? passwords : group?.kind === 'bookmarks' ? group.steps : [];
  const failed = told.find(
    (step) => needsAction(step) && (step.state === 'partial' || (isPasswordGroup && step.state === 'error')),
  );
  if (failed) {
    const isOnly = isPasswordGroup && group.steps.length === 1;
    // The whole message stands below.
    const text = isOnly ? `${failed.groupLabel} passwords pending` : stateLabel(failed);
    return { text, detail: failed.message, isAlert: true };
  }
  const canceled = isPasswordGroup && passwords.find((step) => step.state === 'permission' && step.canceled);
  if (canceled) return { text: 'Password import pending', detail: canceled.message };

  const open = steps.filter(needsAction);
  const [next] = open;
  if (next && isPasswordGroup && passwords.every(isSettled)) return { text: `Next: ${stepName(next)}` };
  return { text: next ? `${pluralize(open.length, 'step')} left` : 'Setup complete' };
}
