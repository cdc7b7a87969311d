import {
  OWN_DEEDS,
  type OwnDeed,
  type ProposalStanding,
  type ProposalState,
} from '#shared/turns/proposal.ts';
import { unknownOutcomeNote } from '../../execution/failure.ts';
import { restNote } from '../core/steps/task-plan-progress.ts';
import type { Proposal } from './proposal-file.ts';
import type { ProposedStep } from './proposed-step.ts';
import type { PageAfterRefusal } from './void-approvals.ts';

const LONGEST_DETAIL = 80;

type Told = Pick<ProposalStanding, 'hasEarlierSteps'> & {
  readonly step: ProposedStep | null;
  /** The app, page or folder in which it is done. */
  readonly where?: string;
  /** What became of the page on which it was asked. */
  readonly page?: PageAfterRefusal | OwnDeed | null;
  /** What was to follow on a step that is under way, and so is gone from here. */
  readonly rest?: string | undefined;
  /** Others were put before the person at the same time. */
  readonly isOneOfSeveral?: boolean;
};

const NOTES: Readonly<Record<Exclude<ProposalState, 'waits'>, (proposal: Told) => string>> = {
  runs: () => 'Approved. It is being done.',
  done: () => 'Approved.',
  failed: () => 'Approved, but it was not completed.',
  refused: (proposal) =>
    [
      [withName(refusedNote(proposal), proposal), pageNote(proposal.page)].filter(Boolean).join(' '),
      // The task ends with the no, and its card has named only the one step.
      restNote(proposal.step?.plans.taskPlanContinuation),
    ]
      .filter(Boolean)
      .join('\n\n'),
  replaced: () => 'The earlier proposal was not carried out: the task has gone on since.',
  expired: ({ page }) =>
    page === 'pressed' || page === 'saved_unsent'
      ? OWN_DEEDS[page].note
      : `This review has expired. Retry the request to review a fresh proposal. ${pageNote(page)}`.trim(),
  unknown: ({ where, rest }) => [unknownOutcomeNote(where), rest].filter(Boolean).join('\n\n'),
};

/** What did not follow on a step of which nobody knows what became. Within an app it has no names yet. */
export const notBegunNote = ({ taskPlanContinuation, providerPlan }: Partial<ProposedStep['plans']> = {}) =>
  restNote(taskPlanContinuation) || (providerPlan ? 'Nothing was begun after it.' : '');

/** Tells of a step that nobody was shown, as the process ended first. It was not done, nor was anything after it. */
export function unshownNote({ step, standing: { subject } }: Pick<Proposal, 'step' | 'standing'>): string {
  const task = step?.plans.taskPlanContinuation;
  const note = task && restNote({ ...task, pendingStep: null });
  return note || `The rest of this task was not done: ${subject.what}. Ask again for what you still want.`;
}

const PAGE_HAS_NOTED =
  'The page may still send this with what you save there next. Reload the page to prevent that.';

/** What the person has to know of the page that still shows a step. */
function pageNote(page: Told['page']): string {
  if (page === 'has_noted') return PAGE_HAS_NOTED;
  return typeof page === 'object' && page ? `${page.unsaved} is not saved, whatever the page shows.` : '';
}

function refusedNote({ step, hasEarlierSteps, page }: Told): string {
  if (hasEarlierSteps) {
    const note = 'Discarded. What you approved before stays done.';
    // Within an app or a folder nobody knows what would have come next. Of a longer task the rest is named.
    return step?.plans.taskPlanContinuation ? note : `${note} Nothing more was done.`;
  }
  if (step?.mayHaveRun) return 'Discarded. Nothing more was done.';
  switch (step?.permission.action) {
    case 'sandboxed_browser_steps':
      if (page === 'loaded_anew')
        return 'Discarded. This was not sent. The page was loaded again, so that it does not send this later.';
      if (page === 'taken_back') return 'Discarded. This was not sent, and what stood there before is back.';
      if (page === 'has_noted') return 'Discarded. This was not sent.';
      return 'Discarded. This was not sent. What was filled in or put into a basket is still there.';
    case 'send_calendar_invite':
      return 'Invitation discarded. Nothing was sent.';
    default:
      return 'Proposal discarded. No changes were made.';
  }
}

/** Says which of several was discarded. Two notes for one app are told apart by what stands first in them. */
function withName(note: string, { step, isOneOfSeveral }: Told): string {
  if (!step || !isOneOfSeveral) return note;
  const { subject, about = '' } = step;
  const [first = ''] = about.split('; ');
  const name = first && first.length <= LONGEST_DETAIL ? `${subject.what} (${first})` : subject.what;
  return note.replace('iscarded.', () => `iscarded: ${name}.`);
}

/** What the person reads in place of the buttons. */
export function proposalNote(state: ProposalState, proposal: Told): string | null {
  return state === 'waits' ? null : NOTES[state](proposal);
}
