// The rules that make a workflow's members of whatever a page, the AI or a catalog wrote.
import {
  type EveryMember,
  isFilledText,
  isOneOf,
  isRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  withoutAbsent,
} from '#shared/checks.ts';
import { RISK_LEVELS, type RiskLevel } from '#shared/risk-levels.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { normalizeUtcTimestamp } from '#shared/text/utc-timestamp.ts';
import { isWithinDomain, parseWebUrl } from '#shared/web/web-url.ts';
import {
  type InputSchema,
  SUBMISSION_STATUSES,
  type WorkflowDefinition,
  type WorkflowStep,
  type WorkflowSubmission,
} from '#shared/workflows/definition.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { commandForAction } from '../../hosted/policy/provider-config.ts';
import { canonicalActionId } from '../../planner/action-catalog.ts';

export function normalizeWorkflowSteps(steps: unknown): WorkflowStep[] {
  return listOf(steps).map((value, index) => {
    const { id, skillId, inputs, forEach, name, when } = membersOf(value as Unread<WorkflowStep>);
    const condition = membersOf(when);
    const source = textOf(condition.source).trim();
    const includes = textOf(condition.includes).trim();
    return withoutAbsent({
      id: textOf(id || `step-${index + 1}`).trim(),
      skillId: textOf(skillId).trim(),
      inputs: { ...membersOf(inputs) },
      forEach: isFilledText(forEach) ? forEach.trim() : undefined,
      name: name ? textOf(name).trim() : undefined,
      when: source && includes ? { source, includes } : undefined,
    } satisfies EveryMember<Omit<WorkflowStep, 'risk' | 'inputLabels'>>);
  });
}

/** Throws the first fault of the steps. */
export function validateWorkflowSteps(
  steps: readonly WorkflowStep[],
  skills: readonly { id: string }[],
): void {
  const seen = new Set<string>();
  for (const { id, skillId, when, forEach } of steps) {
    if (!id || seen.has(id)) throw new Error(`Workflow step IDs must be unique: ${id || 'missing'}.`);
    seen.add(id);
    if (!skills.some((skill) => skill.id === skillId)) {
      throw new Error(`Workflow step ${id} references unknown skill ${skillId || 'missing'}.`);
    }
    if (when && !when.source.startsWith('$inputs.')) {
      throw new Error(`Workflow step ${id} has an invalid condition.`);
    }
    if (forEach && !/^\$(inputs|steps)\.[A-Za-z0-9_.-]+$/.test(forEach)) {
      throw new Error(`Workflow step ${id} has an invalid forEach binding.`);
    }
  }
}

export function normalizeWorkflowInputSchema(schema: unknown): InputSchema | null {
  if (!schema) return null;
  const { type, properties = {}, required = [] } = membersOf(schema);
  if (type !== 'object' || !isRecord(properties))
    throw new Error('Workflow inputs must be an object schema.');
  if (!Array.isArray(required) || !required.every((name) => typeof name === 'string')) {
    throw new Error('Workflow input requirements must be field names.');
  }
  return { type, properties: { ...properties }, required: [...required] };
}

export function submissionId(value: unknown): string {
  return textOf(value)
    .replace(/[^A-Za-z0-9._:-]/g, '')
    .slice(0, 160);
}

export function normalizeSubmissionStatus(value: unknown): WorkflowSubmission {
  const submission = membersOf(value);
  const id = submissionId(submission.id);
  if (!id) throw new Error('Workflow submission id is required.');
  const time = (name: string) =>
    submission[name] ? normalizeUtcTimestamp(submission[name], `Workflow ${name}`) : null;
  return {
    id,
    status: isOneOf(submission.status, SUBMISSION_STATUSES) ? submission.status : 'submitted',
    submittedAt: time('submittedAt'),
    reviewedAt: time('reviewedAt'),
    publishedAt: time('publishedAt'),
    reviewNote: textOf(submission.reviewNote).slice(0, 1000),
  };
}

/** The host of an address or a name, without `www.`; empty for none. Its form is not checked. */
export function normalizeDomain(value: unknown): string {
  const host = textOf(value)
    .replace(/^https?:\/\//i, '')
    .replace(/^www\./i, '');
  return host.split(/[/?#]/, 1).join('').trim().toLowerCase();
}

export function inferDomainFromText(text: string): string | null {
  const host =
    /https?:\/\/([^\s/"'<>]+)/i.exec(text)?.[1] ?? /\b(?:[a-z0-9-]+\.)+[a-z]{2,}\b/i.exec(text)?.[0];
  return normalizeDomain(host) || null;
}

/** The address of a page of the domain, without what it may hold of the user's. */
export function normalizeWorkflowContextUrl(value: unknown, domain: string | undefined): string | null {
  const url = parseWebUrl(value);
  const site = normalizeDomain(domain);
  if (!url || (site && !isWithinDomain(normalizeDomain(url.hostname), site))) return null;
  return Object.assign(url, { username: '', password: '', search: '', hash: '' }).href;
}

/** The policy's own words for the workflow's action, where it has some. */
export function canonicalWorkflowCommand(
  { action, command = '' }: Pick<WorkflowDefinition, 'action' | 'command'>,
  policy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
): string {
  return commandForAction(policy.getDesktopProductPolicy(), canonicalActionId(action), command);
}

export function titleFromCommand(command: string): string {
  const title = oneLine(command, 80);
  return title.charAt(0).toUpperCase() + title.slice(1);
}

export function riskLevelOf(value: unknown): RiskLevel | undefined {
  return isOneOf(value, RISK_LEVELS) ? value : undefined;
}

/** The gravest of the risks. What is no risk level counts as none. */
export function gravestRisk(first: RiskLevel, ...others: readonly unknown[]): RiskLevel {
  return RISK_LEVELS.findLast((level) => level === first || others.includes(level)) ?? first;
}
