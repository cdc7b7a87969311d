/*
 * Turns written instructions into a workflow draft, keeps it in memory and stores it in the
 * library when asked. Preparing sends the instructions to the AI along with the skills and any
 * workflow being edited, validates the answer and files it under a random id. A test result may
 * then be noted on the draft, and saving validates it again. Callers get copies, so the drafts
 * change only through the functions here. Drafts are lost when the process ends, after an hour, or
 * when too many newer ones arrive.
 */
import { randomUUID } from 'node:crypto';

import { isFilledText, type JsonRecord, membersOf, pick, textOf } from '#shared/checks.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type {
  AuthoringResult,
  WorkflowAuthoring,
  WorkflowDefinition,
  WorkflowRun,
} from '#shared/workflows/contract.ts';
import { draftWorkflowId } from '#shared/workflows/definition.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { digest } from '../../hosted/digest.ts';
import type { SkillsForWorkflows } from '../../skills/contract.ts';
import type { WorkflowLibrary } from '../library/library.ts';
import { recordedWorkflowFacts } from '../recording/recording-format.ts';

/**
 * One hour, counted from when the draft was made. Reading or testing it does not extend that.
 */
const DRAFT_LIFETIME_MS = 3_600_000;
const MOST_DRAFTS = 30;
/** All that the AI learns of a skill. */
const SKILL_FACTS = [
  'id',
  'name',
  'provider',
  'action',
  'risk',
  'executionPreference',
  'inputSchema',
  'outputSchema',
] as const satisfies readonly (keyof SkillManifest)[];

export interface AuthoringTools {
  readonly ai: Pick<HostedAI, 'authorWorkflowWithAI'>;
  readonly library: Pick<
    WorkflowLibrary,
    'getWorkflow' | 'getUserWorkflow' | 'saveUserWorkflow' | 'updateUserWorkflow'
  >;
  readonly skills: () => Pick<SkillsForWorkflows, 'loadSkillRegistry'>;
  /**
   * The clock, which can be replaced to test expiry without waiting.
   */
  readonly now?: () => number;
}

interface Draft {
  /**
   * Replaced as a whole when a test result is noted, never changed in place.
   */
  workflow: WorkflowDefinition & { readonly authoring: WorkflowAuthoring };
  /** The user's own workflow that it edits, and the digest of that as it was. */
  readonly original: { readonly id: string; readonly hash: string } | null;
  readonly expiresAt: number;
  /**
   * The save under way or finished. Later calls wait for the same promise, so two quick clicks
   * store one workflow.
   */
  saved?: Promise<WorkflowDefinition>;
}

export type Authoring = ReturnType<typeof createWorkflowAuthoring>;

/** Compiles written instructions into drafts. Only the runtime holds those, so no page can change their steps. */
export function createWorkflowAuthoring({ ai, library, skills, now = Date.now }: AuthoringTools) {
  // A Map keeps the order of insertion, and entries are not inserted again, so the first key is
  // the oldest draft.
  const drafts = new Map<string, Draft>();

  // The validator is loaded on first use. The skills are read anew each time, so a draft is
  // checked against those available now and not those of when it was compiled.
  async function validate(workflow: unknown, defaults: JsonRecord) {
    const { validateAuthoredWorkflow } = await import('./validate-authored.ts');
    return validateAuthoredWorkflow(workflow, defaults, (await skills().loadSkillRegistry()).skills);
  }

  // An answer that is not ready comes back as a result with a message, since the person can act on
  // it. Unusable input, an unknown workflow or an unexpected compilation version throws.
  async function prepare(instructions: unknown, workflowId = ''): Promise<AuthoringResult> {
    if (!isFilledText(instructions, 12_000))
      throw new Error('Describe the workflow in 1 to 12,000 characters.');
    const current = workflowId ? await library.getWorkflow(workflowId) : null;
    if (workflowId && !current) throw new Error('The original workflow was not found.');

    const answer = await compile(instructions, current);
    const message = textOf(answer.message);
    if (answer.status !== 'ready') {
      // Any status other than ready and needs_input is reported as unsupported, so callers deal
      // with known values only.
      const status = answer.status === 'needs_input' ? 'needs_input' : 'unsupported';
      return {
        ok: false,
        status,
        message: message || 'The available apps cannot fulfill this workflow yet.',
      };
    }
    if (answer.compilationVersion !== 1) {
      throw new Error('Workflow compilation is unavailable. Update the backend and retry this draft.');
    }
    const draftId = keep(
      await validate(answer.workflow, membersOf(answer.inputs)),
      { instructions: instructions.trim(), message },
      current,
    );
    const advice = message || 'Review these steps before saving or testing.';
    return { ok: true, status: 'ready', draftId, workflow: get(draftId), message: advice };
  }

  // For an edit, the AI also gets the present name, inputs and steps. The instructions come from
  // the last authoring, else from the workflow itself, else from its command. A recorded workflow
  // adds the facts of its recorded steps.
  async function compile(instructions: string, current: WorkflowDefinition | null) {
    const registry = await skills().loadSkillRegistry();
    return ai.authorWorkflowWithAI({
      instructions,
      currentWorkflow: current && {
        ...pick(current, ['name', 'inputs', 'steps']),
        instructions: current.authoring?.instructions || current.instructions || current.command,
        ...(current.recording && { recordedSteps: recordedWorkflowFacts(current).steps }),
      },
      skills: registry.skills.map((skill) => pick(skill, SKILL_FACTS)),
    });
  }

  function keep(
    compiled: Omit<WorkflowDefinition, 'id'>,
    { instructions, message }: { readonly instructions: string; readonly message: string },
    current: WorkflowDefinition | null,
  ) {
    // Expired drafts go first, so that the limit is applied only to live ones. With 30 still left,
    // the oldest makes room and the new one brings the count back to 30.
    for (const [id, { expiresAt }] of drafts) if (expiresAt < now()) drafts.delete(id);
    const [oldest = ''] = drafts.keys();
    if (drafts.size >= MOST_DRAFTS) drafts.delete(oldest);

    const draftId = randomUUID();
    // The revision goes on from the workflow being edited: 3 becomes 4, and a new one starts at 1.
    // The source id is handed down through repeated edits, so it keeps pointing at the first
    // workflow of the chain.
    const authoring: WorkflowAuthoring = {
      schemaVersion: 1,
      revision: (current?.authoring?.revision ?? 0) + 1,
      instructions,
      ...(message && { outcome: message }),
      sourceWorkflowId: current?.authoring?.sourceWorkflowId ?? current?.id ?? null,
      compiledAt: new Date(now()).toISOString(),
      definitionHash: digest({ instructions, inputs: compiled.inputs, steps: compiled.steps }),
      validation: 'not_tested',
    };
    const domain = current?.domain || 'My workflows';
    // The fields after compiled override whatever the AI's answer holds under the same names. Only
    // a workflow whose id starts with user- is remembered as the original to update; an edit of
    // any other is later saved as a new workflow.
    drafts.set(draftId, {
      workflow: {
        ...compiled,
        command: instructions,
        domain,
        authoring,
        id: draftWorkflowId(draftId),
        authoringDraftId: draftId,
      },
      original: current?.id.startsWith('user-') ? { id: current.id, hash: contentDigest(current) } : null,
      expiresAt: now() + DRAFT_LIFETIME_MS,
    });
    return draftId;
  }

  // The age is checked here as well, because expired drafts are swept out only when another one is
  // kept.
  function draftOf(draftId: string): Draft {
    const draft = drafts.get(draftId);
    if (!draft || draft.expiresAt < now())
      throw new Error('This draft expired. Review the instructions again.');
    return draft;
  }

  // A deep copy, so that a caller who changes it does not change the stored draft.
  const get = (draftId: string): WorkflowDefinition => structuredClone(draftOf(draftId).workflow);

  // The digest taken when the draft was made is compared with the workflow as it is now, so an
  // edit made elsewhere is not overwritten. A workflow deleted meanwhile gives the digest of null
  // and is refused in the same way.
  async function store({ workflow, original }: Draft): Promise<WorkflowDefinition> {
    if (original && contentDigest(await library.getUserWorkflow(original.id)) !== original.hash) {
      throw new Error(
        'This workflow changed while you were editing. Reopen it and review your changes again.',
      );
    }
    // Validated a second time because the skills may have changed since the draft was compiled.
    await validate(workflow, {});
    const input = { ...workflow, action: 'user_steps' } as const;
    return original ? library.updateUserWorkflow(original.id, input) : library.saveUserWorkflow(input);
  }

  return Object.freeze({
    prepare,
    get,

    /** Notes on a draft how its test ended. One that has expired meanwhile has nothing left to note it on. */
    recordTest(draftId: string, { id, status }: Pick<WorkflowRun, 'id' | 'status'>): void {
      const draft = drafts.get(draftId);
      if (!draft) return;
      // A run that neither completed nor failed, such as one that was stopped, proves nothing and
      // leaves the draft untested. That also replaces an earlier result.
      const validation = status === 'completed' || status === 'failed' ? status : 'not_tested';
      draft.workflow = {
        ...draft.workflow,
        authoring: { ...draft.workflow.authoring, validation, testRunId: id },
      };
    },

    /** Stores the draft once, however often it is asked to. */
    async save(draftId: string): Promise<WorkflowDefinition> {
      const draft = draftOf(draftId);
      // The promise is stored before anything is awaited, so calls that overlap share it. A
      // failure clears it, and the next call can try again.
      draft.saved ??= store(draft).catch((error) => {
        draft.saved = undefined;
        throw error;
      });
      // Callers that share one save each get a copy of their own.
      return structuredClone(await draft.saved);
    },
  });
}

/** A digest of what an automation does. Pinning or running it is no change of that. */
function contentDigest(workflow: WorkflowDefinition | null): string {
  // Fields that change through mere use are left out, so pinning or running the original during an
  // edit does not block the save. A change to its steps or name does.
  const { pinned: _pinned, runCount: _runs, lastRunAt: _last, updatedAt: _at, ...content } = workflow ?? {};
  return digest(workflow && content);
}
