/*
 * Keeps the user's saved workflows in one versioned JSON file and offers the operations that read
 * and change them. Input for a save or an edit is first stripped of handoff credentials and
 * checked, then merged with what is stored by savedRecord or editedRecord. Writes go through
 * mutate, which hands the stored list to a callback within the file update and calls announce
 * afterwards. Callbacks must work on the list they are given, not on one read earlier, and they
 * pass extra results out through variables of the enclosing function.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isRecord, listOf, textOf } from '#shared/checks.ts';
import { withoutHandoffCredentialDeep } from '#shared/web/handoff-fragment.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import type { SkillsForWorkflows } from '../../skills/contract.ts';
import { sanitizeRecording } from '../recording/recording-format.ts';
import { canonicalWorkflowCommand, normalizeSubmissionStatus, validateWorkflowSteps } from './definitions.ts';
import { dedupeUserWorkflows, runCountOf, workflowImplementationRank } from './identity.ts';
import {
  checkedRecording,
  checkSaveInput,
  editedRecord,
  type SaveInput,
  savedRecord,
} from './saved-record.ts';

type Workflows = readonly WorkflowDefinition[];

const USER_STORE: VersionedStoreOptions<{ workflows: Workflows }> = {
  version: 3,
  holds: 'automations',
  keepsCopy: true,
  secretsIn: 'words',
  createDefault: () => ({ workflows: [] }),
  // Only records reach the merging of duplicates. The cast checks nothing about their members.
  migrate: ({ workflows }) => ({
    workflows: dedupeUserWorkflows(listOf(workflows).filter(isRecord) as unknown as Workflows),
  }),
};

export interface UserWorkflowTools {
  readonly rootDir: string;
  readonly productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>;
  /**
   * A function, because the registry is loaded only when a save or an edit has steps to check.
   */
  readonly skills: () => Pick<SkillsForWorkflows, 'loadSkillRegistry'>;
  /** Is called after each change. */
  readonly announce: () => unknown;
}

export type UserWorkflows = ReturnType<typeof createUserWorkflows>;

/** The user's own workflows. Each change is one update of the file, so none loses another. */
export function createUserWorkflows({ rootDir, productPolicy, skills, announce }: UserWorkflowTools) {
  const file = join(rootDir, 'data', 'user-workflows.json');
  const listUserWorkflows = async () => (await readVersionedStore(file, USER_STORE)).workflows;

  // Strips handoff credentials from the whole resulting list, not only from the entry that
  // changed. When the update rejects, announce is not reached.
  async function mutate(change: (stored: Workflows) => Workflows): Promise<Workflows> {
    const written = await updateVersionedStore(file, USER_STORE, ({ workflows }) => ({
      workflows: withoutHandoffCredentialDeep(change(workflows)),
    }));
    announce();
    return written.workflows;
  }

  /** The workflow as it is afterwards, or null when there is none of the id. */
  async function changeOne(
    id: string,
    change: (current: WorkflowDefinition, stored: Workflows) => Partial<WorkflowDefinition>,
  ): Promise<WorkflowDefinition | null> {
    const updatedAt = new Date().toISOString();
    // The change is spread last, so a member it carries wins over the stored one and over
    // updatedAt. With no matching id the list stays as it is, but the update still runs and
    // announce is still called.
    const written = await mutate((stored) =>
      stored.map((one) => (one.id === id ? { ...one, updatedAt, ...change(one, stored) } : one)),
    );
    // Looked up in the written list, so the caller gets the entry as it is after the credentials
    // were stripped.
    return written.find((workflow) => workflow.id === id) ?? null;
  }

  async function check(input: SaveInput, command: string | undefined) {
    const clean = withoutHandoffCredentialDeep({ input, command });
    const checked = checkSaveInput(clean.input, clean.command);
    // Without steps the skill registry is not loaded at all.
    if (checked.steps?.length)
      validateWorkflowSteps(checked.steps, (await skills().loadSkillRegistry()).skills);
    return checked;
  }

  async function saveUserWorkflow(given: SaveInput): Promise<WorkflowDefinition> {
    // A blank command falls back to the name: "  " trims to "", which || passes over.
    const input = await check(given, given.command?.trim() || given.name);
    const command = canonicalWorkflowCommand(input, productPolicy);
    // Set within the update, because the record depends on what is stored at that moment.
    let saved: WorkflowDefinition | undefined;
    await mutate((stored) => {
      const { workflow, replaced } = savedRecord(stored, input, command);
      saved = workflow;
      if (replaced.length === 0) return [...stored, workflow];
      // The new record takes the place of the first replaced one and the others vanish: [a, b, c]
      // with b and c replaced becomes [a, workflow]. The comparison is by identity, so replaced
      // has to hold the very objects of stored.
      return stored.flatMap((one) => (one === replaced[0] ? workflow : replaced.includes(one) ? [] : one));
    });
    return found(saved);
  }

  async function deleteUserWorkflows(given: readonly unknown[]): Promise<Workflows> {
    const ids = given.map((id) => textOf(id).trim()).filter(Boolean);
    if (ids.length === 0) throw new Error('At least one workflow id is required.');
    let deleted: Workflows = [];
    await mutate((stored) => {
      deleted = stored.filter(({ id }) => ids.includes(id));
      // Thrown within the update, before a new list is returned. Ids that match nothing are passed
      // over as long as one other id matches.
      if (deleted.length === 0) throw new Error('Workflows were not found.');
      return stored.filter((workflow) => !deleted.includes(workflow));
    });
    return deleted;
  }

  return Object.freeze({
    listUserWorkflows,
    getUserWorkflow: async (id: string) => (await listUserWorkflows()).find((one) => one.id === id) ?? null,
    saveUserWorkflow,

    /** The workflow whose steps would be gone after the save. */
    async findReplaced(given: SaveInput): Promise<WorkflowDefinition | undefined> {
      const input = await check(given, given.command?.trim() || given.name);
      // Works out the same kind of merge as a save but writes nothing, so the answer holds only
      // for the list as it was just read.
      const { replaced } = savedRecord(await listUserWorkflows(), input, input.command);
      return replaced.find((workflow) => workflowImplementationRank(workflow) > 1);
    },

    /** What the changes leave out stays. Saves them as a workflow of its own when the id is unknown. */
    async updateUserWorkflow(given: string, changes: SaveInput): Promise<WorkflowDefinition> {
      const id = requireId(given);
      const known = (await listUserWorkflows()).find((one) => one.id === id);
      // Only an absent command is taken from the stored workflow; an empty one counts as given and
      // goes to the check.
      const input = await check(changes, changes.command ?? known?.command);
      // The edit starts from the entry found within the update. The earlier read serves only to
      // supply the command.
      const edited = await changeOne(id, (current, stored) => editedRecord(stored, current, input));
      // Null means that no entry has the id, also when it was deleted since the read above. The
      // unprocessed changes then go through a full save with its own check.
      return edited ?? saveUserWorkflow(changes);
    },

    deleteUserWorkflows,
    deleteUserWorkflow: async (id: string) => found((await deleteUserWorkflows([requireId(id)]))[0]),
    setWorkflowPinned: async (id: string, pinned: boolean) => found(await changeOne(id, () => ({ pinned }))),

    // Counts from the entry within the update, so two runs that end together both count: 4 becomes
    // 5, then 6. It also moves updatedAt, which saveVerifiedRecordingRepair compares.
    recordWorkflowRun: (id: string) =>
      changeOne(id, (current) => ({
        runCount: runCountOf(current) + 1,
        lastRunAt: new Date().toISOString(),
      })),

    setWorkflowSubmission: async (id: string, submission: unknown) =>
      found(await changeOne(id, () => ({ communitySubmission: normalizeSubmissionStatus(submission) }))),

    /** Gives each workflow the review state that the hosted service reports for it. Writes only what is news. */
    async followSubmissions(
      reported: (workflow: WorkflowDefinition) => WorkflowDefinition['communitySubmission'],
    ) {
      // Returns the same object when there is nothing new. The test for news below relies on that
      // identity, so a copy here would make each call write.
      const follow = (workflow: WorkflowDefinition) => {
        const communitySubmission = reported(workflow);
        if (!communitySubmission || isDeepStrictEqual(communitySubmission, workflow.communitySubmission)) {
          return workflow;
        }
        return { ...workflow, communitySubmission, updatedAt: new Date().toISOString() };
      };
      const hasNews = (await listUserWorkflows()).some((workflow) => follow(workflow) !== workflow);
      // Follows again on the list within the update, which may have changed since the read above.
      if (hasNews) await mutate((stored) => stored.map(follow));
    },

    /**
     * Saves a recording that a replay has mended. False when the workflow was edited or deleted since the
     * replay read it: the repair is then dropped.
     */
    async saveVerifiedRecordingRepair(replayed: WorkflowDefinition, repaired: unknown): Promise<boolean> {
      const recording = checkedRecording(repaired);
      // What must be unchanged for a repair to apply. Recordings are compared in sanitised form,
      // so a difference that sanitising removes does not count as an edit.
      const state = (one: WorkflowDefinition) => [
        one.id,
        one.command,
        one.updatedAt,
        sanitizeRecording(one.recording),
      ];
      let isSaved = false;
      await mutate((stored) =>
        stored.map((one) => {
          if (!isDeepStrictEqual(state(one), state(replayed))) return one;
          // Stays false when no entry matches, which is how the caller learns that the repair was
          // dropped.
          isSaved = true;
          return { ...one, previousRecording: one.recording, recording, updatedAt: new Date().toISOString() };
        }),
      );
      return isSaved;
    },
  });
}

/**
 * Refuses a blank id and returns the others trimmed, so callers have to go on with the result.
 */
function requireId(id: string): string {
  if (!id.trim()) throw new Error('Workflow id is required.');
  return id.trim();
}

export function found(workflow: WorkflowDefinition | null | undefined): WorkflowDefinition {
  if (!workflow) throw new Error('Workflow was not found.');
  return workflow;
}
