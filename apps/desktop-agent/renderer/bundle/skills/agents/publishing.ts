import { textOf } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { AccountStatus } from '#shared/settings/account.ts';
import type { SavedAgent } from '#shared/skills/contract.ts';
import type { DialogOptions } from '../../../contracts/core/orvan-dialog.ts';
import type { ObservableStore } from '../../../contracts/observable.ts';
import type {
  PersonalAgentsFeature,
  PersonalAgentsPage,
  PersonalAgentsState,
  PublisherIdentity,
} from '../../../contracts/skills/personal-agents.ts';
import { currentAgentRevision, personalAgentName } from './agent-records.ts';

const VERIFY_FIRST: DialogOptions = {
  eyebrow: 'Publisher identity',
  title: 'Verify your email to publish',
  detail:
    'Community submissions require a verified publisher identity. Verify your email, then return and submit this agent for review.',
  confirmLabel: 'Verify email',
};

export const UNKNOWN_PUBLISHER: PublisherIdentity = { status: 'loading', verified: false, primaryEmail: '' };

type Publishing = Pick<PersonalAgentsFeature, 'submit' | 'refreshPublisherIdentity'>;

/** Submits agents for everyone's use, and knows under whose address that would be. */
export function createPublishing(
  { patch, snapshot }: ObservableStore<PersonalAgentsState>,
  page: () => PersonalAgentsPage,
): Publishing {
  const identities = createEpoch();

  function takeIdentity(account: Partial<AccountStatus>): PublisherIdentity {
    identities.begin();
    const primaryEmail = textOf(account.primaryEmail);
    const verified = account.verified === true && primaryEmail !== '';
    return patch({ publisherIdentity: { status: 'ready', verified, primaryEmail } }).publisherIdentity;
  }

  async function refreshPublisherIdentity(): Promise<PublisherIdentity> {
    const isLatest = identities.begin();
    try {
      const { account } = await page().api.json('/api/account');
      if (isLatest()) return takeIdentity(account);
    } catch {
      if (isLatest()) patch({ publisherIdentity: { ...UNKNOWN_PUBLISHER, status: 'unavailable' } });
    }
    return snapshot().publisherIdentity;
  }

  return {
    refreshPublisherIdentity,
    async submit(agent) {
      patch({ feedback: null });
      const { account } = await page().api.json('/api/account');
      const { verified, primaryEmail } = takeIdentity(account);
      if (!verified) {
        if (!(await page().confirmOrvanAction(VERIFY_FIRST))) return null;
        await page().verifyPublisherIdentity();
        await refreshPublisherIdentity();
        return null;
      }
      if (!(await page().confirmOrvanAction(publishingReview(agent, primaryEmail)))) return undefined;
      const body = { agentId: agent.id, revision: agent.currentRevision, publishConsent: true } as const;
      const reply = await page().api.json('/api/personal-agents/submit', { method: 'POST', body });
      return submittedAgent(agent, reply);
    },
  };
}

/** The agent as it is after its submission. */
function submittedAgent(
  agent: SavedAgent,
  reply: { readonly agent?: SavedAgent; readonly submission?: object },
): SavedAgent {
  const known = reply.agent?.id === agent.id ? reply.agent : agent;
  const revision = agent.currentRevision;
  const submission = { status: 'submitted', ...known.submission, ...reply.submission, revision };
  return { ...known, submission } as SavedAgent;
}

/** The question before an agent is submitted. It shows exactly what would be sent. */
function publishingReview(agent: SavedAgent, publisher: string): DialogOptions {
  const {
    description = '',
    instructions = '',
    boundaries = '',
    starters = [],
  } = currentAgentRevision(agent)?.profile ?? {};
  return {
    variant: 'review',
    eyebrow: 'Community publishing',
    title: `Send ${personalAgentName(agent)} for review?`,
    detail:
      'This starts the approval process for publishing your agent in the Orvanta Community. It will not go public immediately.',
    reviewSteps: [
      'Orvanta reviews this exact revision for quality and safety.',
      'Your agent stays private and usable while it is in review. Later edits are not included.',
      'If approved, this revision appears in Community with your verified email shown as the publisher.',
    ],
    reviewMetadata: [
      { label: 'Publisher', value: publisher },
      { label: 'Revision', value: agent.currentRevision },
    ],
    reviewSections: [
      { label: 'Description', content: description },
      { label: 'Instructions', content: instructions },
      { label: 'Boundaries', content: boundaries },
      { label: 'Conversation starters', content: starters },
    ],
    reviewNotice:
      'Your verified email and this immutable revision will be sent for review. If approved, the email will appear as the publisher identity. Builder chat, previews, task history, and credentials stay local.',
    confirmLabel: 'Send for review',
  };
}
