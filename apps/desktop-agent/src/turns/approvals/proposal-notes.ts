import type { ProposalStanding, ProposalState } from '#shared/turns/proposal.ts';
import { executionFailure, unknownExecutionOutcome } from '../../execution/failure.ts';

type Told = Pick<ProposalStanding, 'hasEarlierSteps'> & { readonly action: string };

const NOTES: Readonly<Record<Exclude<ProposalState, 'waits'>, (proposal: Told) => string>> = {
  runs: () => 'Approved. It is being done.',
  done: () => 'Approved.',
  failed: () => 'Approved, but it was not completed.',
  refused: ({ action, hasEarlierSteps }) => {
    if (hasEarlierSteps) return 'Discarded. What you approved before stays done.';
    if (action === 'sandboxed_browser_steps') {
      return 'Discarded. This was not sent. What was filled in or put into a basket is still there.';
    }
    return action === 'send_calendar_invite'
      ? 'Invitation discarded. Nothing was sent.'
      : 'Proposal discarded. No changes were made.';
  },
  replaced: () => 'A newer proposal has taken the place of this one, which was not carried out.',
  expired: () => 'This review has expired. Retry the request to review a fresh proposal.',
  unknown: () => executionFailure(unknownExecutionOutcome()).assistantMessage,
};

/** What the person reads in place of the buttons. */
export function proposalNote(state: ProposalState, proposal: Told): string | null {
  return state === 'waits' ? null : NOTES[state](proposal);
}
