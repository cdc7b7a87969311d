import { randomUUID } from 'node:crypto';

import { isFilledText, type JsonRecord, listOf, membersOf, pick, type Unread } from '#shared/checks.ts';
import type {
  CommunityAutomation,
  SubmittedAutomation,
  ToldSubmission,
} from '#shared/workflows/definition.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import { accept, refuse } from '../http/replies.ts';
import type { Routes } from '../http/route.ts';
import type { State } from '../state.ts';

export interface CommunityAutomations {
  /** What a reviewer decides. This service has no page for them. */
  review(id: string, status: 'approved' | 'rejected' | 'revoked', reviewNote?: string): void;
}

interface Entry {
  readonly accountId: string;
  readonly automation: JsonRecord;
  submission: ToldSubmission;
}

const PUBLISHED = [
  'name',
  'command',
  'originalQuery',
  'intent',
  'domain',
  'risk',
  'recording',
] as const satisfies readonly (keyof CommunityAutomation)[];
const INVALID = {
  status: 400,
  code: 'AUTOMATION_SUBMISSION_INVALID',
  message: 'Only a verified recording can be submitted, and only with your consent.',
};

/** The review queue of recorded automations, and those that have passed it. */
export function createCommunityAutomations(state: State, requireAccess: RequireAccess, now: () => number) {
  const stored = state.section('communityAutomations', () => ({ entries: [] as Entry[] }));
  const time = () => new Date(now()).toISOString();

  const routes: Routes = {
    'POST /automation/v1/automation-submissions': requireAccess(({ body }, { accountId }) => {
      const { localWorkflowId, publishConsent, verification, recording } = membersOf(
        body as Unread<SubmittedAutomation & { readonly publishConsent: boolean }>,
      );
      const isVerified =
        membersOf(verification).verified === true && listOf(membersOf(recording).steps).length > 0;
      if (!isFilledText(localWorkflowId) || publishConsent !== true || !isVerified) return refuse(INVALID);
      // What is submitted again is reviewed again.
      const earlier = stored.entries.find(
        (entry) => entry.accountId === accountId && entry.submission.localWorkflowId === localWorkflowId,
      );
      const submission = {
        id: earlier?.submission.id ?? randomUUID(),
        localWorkflowId,
        status: 'submitted' as const,
        submittedAt: time(),
        reviewedAt: null,
        publishedAt: null,
        reviewNote: '',
      };
      const entry = { accountId, submission, automation: pick(membersOf(body), PUBLISHED) };
      stored.entries = [...stored.entries.filter((other) => other !== earlier), entry];
      return accept({ created: !earlier, submission });
    }),
    'GET /automation/v1/automation-submissions/mine': requireAccess((_request, { accountId }) => {
      const own = stored.entries.filter((entry) => entry.accountId === accountId);
      return accept({ submissions: own.map(({ submission }) => submission) });
    }),
    'GET /automation/v1/community-automations': requireAccess(() => {
      const approved = stored.entries.filter(({ submission }) => submission.status === 'approved');
      const workflows = approved.map(({ automation, submission: { id, publishedAt } }) => ({
        ...automation,
        id,
        publishedAt,
      }));
      return accept({ workflows });
    }),
  };

  const review: CommunityAutomations['review'] = (id, status, reviewNote = '') => {
    const entry = stored.entries.find(({ submission }) => submission.id === id);
    if (!entry) throw new Error(`There is no submission ${id}.`);
    const publishedAt = status === 'approved' ? time() : null;
    entry.submission = { ...entry.submission, status, reviewNote, reviewedAt: time(), publishedAt };
  };

  return { routes, review };
}
