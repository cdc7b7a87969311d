// What a save and an edit make of their input and of what is stored.

import { randomUUID } from 'node:crypto';
import { type EveryMember, membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { RiskLevel } from '#shared/risk-levels.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { WorkflowDefinition, WorkflowStep } from '#shared/workflows/definition.ts';
import type { BodyOf } from '../../runtime/body-readers.ts';
import { assertRecordingCanBeSaved, type StoredRecording } from '../recording/recording-format.ts';
import {
  gravestRisk,
  inferDomainFromText,
  normalizeDomain,
  normalizeWorkflowContextUrl,
  normalizeWorkflowInputSchema,
  normalizeWorkflowSteps,
  riskLevelOf,
  titleFromCommand,
} from './definitions.ts';
import { mergeEquivalentWorkflows, workflowIdentityKey, workflowImplementationRank } from './identity.ts';

/** What is to be saved. A member that is undefined was left out. */
export interface SaveInput extends Pick<WorkflowDefinition, 'authoring' | 'executionPreference' | 'apps'> {
  readonly name?: string;
  readonly domain?: string;
  readonly command?: string;
  readonly originalQuery?: string;
  readonly contextUrl?: string | null;
  readonly action?: ActionName;
  readonly equivalentId?: string;
  readonly risk?: RiskLevel;
  readonly inputs?: unknown;
  readonly steps?: unknown;
  readonly recording?: unknown;
}

/** Parses a request's body. A page can set no authoring facts, statistics or review state. */
export function workflowInput(body: BodyOf<'POST /api/workflows'>): SaveInput {
  const text = (name: keyof typeof body) =>
    body[name] === undefined ? undefined : textOf(body[name]).trim();
  return withoutAbsent({
    name: text('name'),
    domain: text('domain'),
    command: text('command'),
    originalQuery: text('originalQuery'),
    contextUrl: text('contextUrl'),
    action: actionFrom(text('action')),
    equivalentId: text('equivalentId'),
    risk: riskLevelOf(body.risk),
    inputs: body.inputs,
    steps: body.steps,
    recording: body.recording,
  } satisfies EveryMember<Omit<SaveInput, 'authoring' | 'executionPreference' | 'apps'>>);
}

export interface CheckedInput extends SaveInput {
  readonly command: string;
  readonly steps?: readonly WorkflowStep[];
  readonly recording?: StoredRecording;
}

export function checkSaveInput(input: SaveInput, command: string | undefined): CheckedInput {
  const recording = input.recording ? checkedRecording(input.recording) : undefined;
  if (!command?.trim()) throw new Error('Workflow command is required.');
  const steps = input.steps === undefined ? undefined : normalizeWorkflowSteps(input.steps);
  return { ...input, command: command.trim(), steps, recording };
}

/** A recording as it is saved. The AI's analysis may have found a graver risk than the steps alone show. */
export function checkedRecording(given: unknown): StoredRecording {
  const recording = assertRecordingCanBeSaved(given);
  return { ...recording, risk: gravestRisk(recording.risk, membersOf(given).risk) };
}

type Workflows = readonly WorkflowDefinition[];

/** Whatever a save is given must be in what it stores. */
type EveryInput = EveryMember<Pick<WorkflowDefinition, Exclude<keyof SaveInput, 'equivalentId'>>>;

/** The workflow that a save stores, and the stored ones whose place it takes. */
export function savedRecord(stored: Workflows, input: CheckedInput, canonicalCommand: string) {
  const domain = normalizeDomain(input.domain) || inferDomainFromText(input.command) || 'local';
  const key = workflowIdentityKey({ domain, originalQuery: input.originalQuery, command: input.command });
  const rank = workflowImplementationRank(input);
  const outranks = (workflow: WorkflowDefinition) => workflowImplementationRank(workflow) > rank;
  const wouldDropSteps = (workflow: WorkflowDefinition) => Boolean(input.steps?.length) && outranks(workflow);

  const replaced = stored.filter(
    (workflow) =>
      workflowIdentityKey(workflow) === key ||
      (workflow.id === input.equivalentId && !wouldDropSteps(workflow)),
  );
  if (replaced.some(wouldDropSteps)) {
    throw alreadyExists(
      'A recorded automation already has this request. Use other words, or delete it first.',
    );
  }
  const existing = replaced.length > 0 ? mergeEquivalentWorkflows(replaced) : undefined;
  const contextUrl = normalizeWorkflowContextUrl(input.contextUrl, domain);
  const now = new Date().toISOString();

  const workflow: WorkflowDefinition = withoutAbsent({
    id: existing?.id ?? `user-${Date.now().toString(36)}-${randomUUID().slice(0, 8)}`,
    ...(existing && outranks(existing)
      ? keptImplementation(existing, contextUrl)
      : newImplementation({ ...input, contextUrl }, existing, canonicalCommand)),
    domain,
    apps: input.apps ?? existing?.apps ?? [],
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
    runCount: existing?.runCount ?? 0,
    lastRunAt: existing?.lastRunAt ?? null,
    pinned: existing?.pinned ?? false,
    explicitlySaved: true,
    communitySubmission: existing?.communitySubmission ?? undefined,
  } satisfies WorkflowDefinition & EveryInput);
  return { workflow, replaced };
}

function keptImplementation(existing: WorkflowDefinition, contextUrl: string | null) {
  return {
    name: existing.name,
    command: existing.command,
    originalQuery: existing.originalQuery || existing.command,
    action: existing.action,
    risk: existing.risk ?? 'navigation',
    contextUrl: existing.contextUrl || contextUrl,
    schemaVersion: existing.schemaVersion || 1,
    inputs: normalizeWorkflowInputSchema(existing.inputs),
    steps: existing.steps ?? null,
    authoring: existing.authoring ?? null,
    executionPreference: existing.executionPreference ?? ['local'],
    recording: existing.recording ?? undefined,
  };
}

function newImplementation(input: CheckedInput, existing: WorkflowDefinition | undefined, command: string) {
  const steps = input.steps?.length ? input.steps : null;
  return {
    name: input.name?.trim() || titleFromCommand(input.command),
    command,
    originalQuery: (input.originalQuery || input.command).trim(),
    action: input.action || 'user_steps',
    risk: input.recording?.risk ?? input.risk ?? existing?.risk ?? 'navigation',
    contextUrl: input.contextUrl || existing?.contextUrl || null,
    schemaVersion: steps ? 2 : existing?.schemaVersion || 1,
    inputs: normalizeWorkflowInputSchema(input.inputs ?? existing?.inputs),
    steps,
    authoring: input.authoring ?? null,
    executionPreference: input.executionPreference ?? existing?.executionPreference ?? ['local'],
    recording: input.recording,
  };
}

/** The workflow after an edit. What the edit leaves out stays. */
export function editedRecord(stored: Workflows, current: WorkflowDefinition, input: CheckedInput) {
  const { command } = input;
  const domain = normalizeDomain(input.domain) || inferDomainFromText(command) || current.domain || 'local';
  const steps = input.steps ?? current.steps;
  const isRewritten = Boolean(current.recording && input.steps?.length && !input.recording);
  const isSameRequest = command === current.command;
  const isSameWork = isSameRequest && !input.steps;
  const edited: WorkflowDefinition = {
    ...current,
    name: (input.name || current.name)?.trim() || titleFromCommand(command),
    domain,
    command,
    // By its old words a new automation would take its place.
    originalQuery: (input.originalQuery || (isSameRequest && current.originalQuery) || command).trim(),
    risk: input.recording?.risk ?? input.risk ?? current.risk ?? 'navigation',
    contextUrl:
      input.contextUrl === undefined
        ? (current.contextUrl ?? null)
        : normalizeWorkflowContextUrl(input.contextUrl, domain),
    schemaVersion: steps?.length ? 2 : current.schemaVersion || 1,
    inputs: normalizeWorkflowInputSchema(input.inputs ?? current.inputs),
    steps: steps?.length ? steps : null,
    authoring: input.authoring ?? (isSameWork ? current.authoring : null) ?? null,
    executionPreference: input.executionPreference ?? current.executionPreference ?? ['local'],
    apps: input.apps ?? current.apps ?? [],
    updatedAt: new Date().toISOString(),
    ...(input.recording && { recording: input.recording }),
    // A recording would go on running in place of the new steps.
    ...(isRewritten && { recording: null, previousRecording: current.recording }),
  };
  // The next read would merge the two, and one of them would be gone.
  const key = workflowIdentityKey(edited);
  if (stored.some((other) => other !== current && workflowIdentityKey(other) === key)) {
    throw alreadyExists('Another automation for this site already has this request. Use other words.');
  }
  return edited;
}

const alreadyExists = (message: string) =>
  codedError('WORKFLOW_ALREADY_EXISTS', message, { retryable: false });
