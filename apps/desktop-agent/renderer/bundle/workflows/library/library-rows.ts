// What the library shows: the order of the automations, and every text of a row.
import { listOf } from '#shared/checks.ts';
import {
  validateWorkflowLibraryPolicy,
  type WorkflowLibraryPolicy,
  workflowDisplayIdentity,
} from '#shared/policy/workflow-library-policy.ts';
import { type RiskLevel, requiresApproval } from '#shared/risk-levels.ts';
import type { LibraryWorkflow } from '#shared/workflows/contract.ts';
import { relativeTime } from '../../../page/utilities/format-utils.ts';
import { brandText } from '../../core/brand-text.ts';

/** The display policy as the runtime hands it out with the library. */
export interface LibraryPresentation {
  readonly policy?: unknown;
  readonly expiresAt?: number | null;
}

export interface LibraryRow {
  readonly workflow: LibraryWorkflow;
  /** Saved by the user; everything else is a template. */
  readonly isOwn: boolean;
  readonly displayName: string;
  readonly category: string;
  readonly description: string;
  readonly appLabel: string;
  readonly needsApproval: boolean;
  readonly safetyLabel: string;
  readonly sourceLabel: string;
  readonly lastRunLabel: string;
  readonly runLabel: string;
  readonly searchText: string;
}

const SAFETY_LABELS: Readonly<Record<RiskLevel, string>> = {
  read_only: 'Read-only',
  navigation: 'Opens a signed-in page',
  form_fill: 'Review before submitting',
  state_change: 'Review before changes',
  financial: 'Approval before transfer',
};

/**
 * The policy of the library. Null when it is missing, has expired or isn't valid: the library then does without its
 * labels.
 */
export function activeLibraryPolicy(presentation: LibraryPresentation | null): WorkflowLibraryPolicy | null {
  if (!presentation?.policy || !(Number(presentation.expiresAt) > Date.now())) return null;
  try {
    return validateWorkflowLibraryPolicy(presentation.policy);
  } catch {
    return null;
  }
}

/** The user's own first, pinned and lately run on top; then the templates by category and priority. */
export function libraryRows(
  workflows: readonly LibraryWorkflow[],
  policy: WorkflowLibraryPolicy | null,
): LibraryRow[] {
  const categories = policy?.categories ?? [];
  const placeOf = ({ category }: LibraryRow) =>
    categories.includes(category) ? categories.indexOf(category) : categories.length;
  const lastRunOf = ({ workflow }: LibraryRow) => Date.parse(workflow.lastRunAt ?? '') || 0;

  const amongOwn = (a: LibraryRow, b: LibraryRow) =>
    Number(b.workflow.pinned ?? 0) - Number(a.workflow.pinned ?? 0) || lastRunOf(b) - lastRunOf(a);
  const amongTemplates = (a: LibraryRow, b: LibraryRow) =>
    placeOf(a) - placeOf(b) || (b.workflow.priority ?? 0) - (a.workflow.priority ?? 0);

  return workflows
    .map((workflow) => libraryRow(workflow, policy))
    .sort(
      (a, b) =>
        Number(b.isOwn) - Number(a.isOwn) ||
        (a.isOwn ? amongOwn(a, b) : amongTemplates(a, b)) ||
        a.workflow.name.localeCompare(b.workflow.name),
    );
}

function libraryRow(workflow: LibraryWorkflow, policy: WorkflowLibraryPolicy | null): LibraryRow {
  const { name, source, risk, lastRunAt, needsRerecord, domain } = workflow;
  const query = workflow.originalQuery || workflow.command || name;
  const displayName = name || query || 'Untitled automation';
  const description = workflowOutcomeDescription(workflow, displayName);
  const category = workflow.category?.trim() || policy?.fallbackCategory || '';
  const appLabel = workflowDisplayIdentity(workflow, policy)?.label ?? '';
  const isOwn = source === 'user';
  const sourceLabel = isOwn ? 'Saved by you' : source === 'community' ? 'Community' : appLabel;
  const needsApproval = requiresApproval(risk) || risk === 'form_fill';
  const run = `${needsApproval ? 'Review & run' : 'Run'}${lastRunAt ? ' again' : ''}`;
  const words = [displayName, description, category, sourceLabel, domain];
  return {
    workflow,
    isOwn,
    displayName,
    category,
    description,
    appLabel,
    needsApproval,
    safetyLabel: workflowSafetyLabel(workflow),
    sourceLabel,
    lastRunLabel: lastRunAt
      ? `Last run ${relativeTime(lastRunAt).replace(/^(Just|Yesterday)/, (word) => word.toLowerCase())}`
      : '',
    runLabel: needsRerecord ? 'Needs update' : run,
    searchText: words.filter(Boolean).join(' ').toLocaleLowerCase(),
  };
}

function workflowOutcomeDescription(workflow: LibraryWorkflow, displayName: string): string {
  if (workflow.needsRerecord)
    return 'This recording relied on page state that was already present. Record the missing action again.';
  // The request may have asked for more than the steps do.
  const told = workflow.description || workflow.authoring?.outcome;
  const [description, query] = [told, workflow.originalQuery].map((text) =>
    text?.replace(/\s+/g, ' ').trim(),
  );
  if (description) return description;
  if (query && query.toLocaleLowerCase() !== displayName.toLocaleLowerCase())
    return /[.!?]$/.test(query) ? query : `${query}.`;
  if (workflow.recording) return brandText('Repeats the browser steps you taught {{BRAND_NAME}}.');
  return listOf(workflow.steps).length > 0
    ? 'Completes this saved outcome across your connected apps.'
    : 'Uses this saved instruction whenever you run the automation.';
}

function workflowSafetyLabel({ needsRerecord, risk, source, safetyLabel }: LibraryWorkflow): string {
  if (needsRerecord) return 'Needs a new recording';
  const own = risk === 'state_change' && source === 'internal' && safetyLabel?.trim();
  return own || (risk && SAFETY_LABELS[risk]) || 'Review before running';
}
