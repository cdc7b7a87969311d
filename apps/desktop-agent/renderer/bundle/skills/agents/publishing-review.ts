import type { SavedAgent } from '#shared/skills/contract.ts';
import type { DialogOptions } from '../../../contracts/core/orvan-dialog.ts';
import { currentAgentRevision, personalAgentName } from './agent-records.ts';

/** Shows the user exactly what would be sent before an agent is submitted for everyone's use. */
export function publishingReview(agent: SavedAgent, publisher: string): DialogOptions {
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
