import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import type { CreditCapability } from '#shared/ai/billing-capabilities.ts';
import { isRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { withoutSecrets } from '#shared/secrets/secret-members.ts';
import { withoutAddressSecrets } from '#shared/secrets/secret-parameters.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { isUtcTimestamp, normalizeUtcTimestamp } from '#shared/text/utc-timestamp.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { WorkflowDefinition, WorkflowRecording } from '#shared/workflows/contract.ts';
import type { CommunityAutomation, ToldSubmission } from '#shared/workflows/definition.ts';
import type { SkillsForWorkflows } from '../../skills/contract.ts';
import { sanitizeRecording } from '../recording/recording-format.ts';
import {
  normalizeDomain,
  normalizeSubmissionStatus,
  normalizeWorkflowContextUrl,
  riskLevelOf,
  submissionId,
} from './definitions.ts';
import type { UserWorkflows } from './user-store.ts';

const PAID = 'paid_workflow' satisfies CreditCapability;
const COMMUNITY_STORE: VersionedStoreOptions<{ workflows: readonly WorkflowDefinition[] }> = {
  version: 1,
  holds: null,
  createDefault: () => ({ workflows: [] }),
  migrate: ({ workflows }) => ({ workflows: listOf(workflows).filter(isRecord) }),
};

export interface CommunityTools {
  readonly rootDir: string;
  readonly runtimeVersion: string;
  readonly userWorkflows: Pick<UserWorkflows, 'followSubmissions'>;
  readonly skills: () => Pick<
    SkillsForWorkflows,
    'fetchCommunityWorkflows' | 'fetchMyWorkflowSubmissions' | 'submitWorkflowForReview'
  >;
}

export type Community = ReturnType<typeof createCommunity>;

/** The recordings of others that passed review, mirrored in a file, and the user's own submissions. */
export function createCommunity({ rootDir, runtimeVersion, userWorkflows, skills }: CommunityTools) {
  const file = join(rootDir, 'data', 'community-workflows.json');
  const listCommunityWorkflows = async () => (await readVersionedStore(file, COMMUNITY_STORE)).workflows;

  async function syncCommunityWorkflowCatalog(): Promise<boolean> {
    const [approved, submissions] = await Promise.all([
      skills().fetchCommunityWorkflows(),
      skills().fetchMyWorkflowSubmissions(),
    ]);
    if (!approved || !submissions) return false;
    await replaceCommunityWorkflows(approved);
    await updateWorkflowSubmissionStatuses(submissions);
    return true;
  }

  async function replaceCommunityWorkflows(entries: readonly unknown[]): Promise<void> {
    const workflows = entries.flatMap((entry) => normalizeCommunityWorkflow(entry) ?? []);
    if (!isDeepStrictEqual(workflows, await listCommunityWorkflows())) {
      await writeVersionedStore(file, { workflows }, COMMUNITY_STORE);
    }
    const published = workflows.map(({ communitySubmission }) => communitySubmission);
    await userWorkflows.followSubmissions(({ communitySubmission: own }) => {
      const listed = published.find((submission) => submission?.id === own?.id);
      // The user's own list tells more of an approved submission than the catalog does.
      return own?.status === 'approved' && own.publishedAt === listed?.publishedAt ? null : listed;
    });
  }

  function updateWorkflowSubmissionStatuses(submissions: readonly unknown[]): Promise<void> {
    const byWorkflow = new Map(
      submissions.map((one) => [textOf(membersOf(one as Unread<ToldSubmission>).localWorkflowId), one]),
    );
    return userWorkflows.followSubmissions(({ id }) =>
      byWorkflow.has(id) ? normalizeSubmissionStatus(byWorkflow.get(id)) : null,
    );
  }

  return Object.freeze({
    listCommunityWorkflows,
    /** Reads the workflows of others anew, one at a time. False when it failed, or there is no service. */
    refreshCommunityWorkflowCatalog: createSingleFlight(() =>
      syncCommunityWorkflowCatalog().catch(() => false),
    ),

    /** Sends a recording whose replay was verified to the review queue. */
    async submitRecordedWorkflowForReview(
      workflow: WorkflowDefinition,
      recording: WorkflowRecording,
      evidenceSummary: string,
    ) {
      const host = URL.parse(recording.startUrl)?.hostname;
      if (!host || recording.steps.length === 0) {
        throw new Error('This workflow does not contain safe recorded browser steps.');
      }
      return skills().submitWorkflowForReview({
        localWorkflowId: workflow.id,
        ...withoutSecrets({
          name: workflow.name,
          command: workflow.command,
          originalQuery: workflow.originalQuery || workflow.command,
          recording: withoutAddressSecrets(sanitizeRecording(recording)),
          verification: { verified: true, method: 'desktop_evidence_verification', evidenceSummary },
        }),
        intent: workflow.action || ('user_steps' satisfies ActionName),
        domain: workflow.domain || host,
        risk: workflow.risk || 'navigation',
        runtimeVersion,
      });
    },
  });
}

/** An approved entry of the hosted service as a workflow; null for one that can't be used. */
function normalizeCommunityWorkflow(value: unknown): WorkflowDefinition | null {
  const entry = membersOf(value as Unread<CommunityAutomation>);
  const cut = (text: unknown, longest: number) => textOf(text).trim().slice(0, longest);
  const id = submissionId(entry.id);
  const domain = normalizeDomain(entry.domain);
  const command = cut(entry.command || entry.name, 2000);
  const recording = sanitizeRecording(entry.recording);
  const published = entry.publishedAt || new Date().toISOString();
  if (!id || !domain || !command || !recording.startUrl || !isUtcTimestamp(published)) return null;

  const publishedAt = normalizeUtcTimestamp(published);
  const isPaid = cut(membersOf(entry.billing).capability, 40).toLowerCase() === PAID;
  return {
    id: `community-${id}`,
    name: oneLine(entry.name || command, 120),
    command,
    description: oneLine(entry.description, 280) || null,
    originalQuery: cut(entry.originalQuery || command, 2000),
    domain,
    source: 'community',
    action: actionFrom(cut(entry.intent, 160)) || 'user_steps',
    risk: riskLevelOf(cut(entry.risk, 40)) ?? 'navigation',
    schemaVersion: 1,
    recording,
    contextUrl: normalizeWorkflowContextUrl(recording.startUrl, domain),
    createdAt: publishedAt,
    updatedAt: publishedAt,
    communitySubmission: normalizeSubmissionStatus({ id, status: 'approved', publishedAt }),
    billing: isPaid ? { capability: PAID } : null,
  };
}
