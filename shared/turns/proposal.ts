import type { ReplyForms } from '../ai/replies/forms.ts';
import type { EmailMessage, InvitationReview } from '../integrations/contract.ts';
import type { TaskExecution } from './execution.ts';

/**
 * How a step that was put before the person stands. Only one that waits can be approved or refused, and whatever it
 * has become after that is final. `failed` says that it was approved and did not reach its end; the task tells why.
 */
export const PROPOSAL_STATES = [
  'waits',
  'runs',
  'done',
  'failed',
  'refused',
  'replaced',
  'expired',
  'unknown',
] as const;
export type ProposalState = (typeof PROPOSAL_STATES)[number];

/** How the AI is told in the conversation that a step was done. */
export const TOLD_AS_DONE = 'The person approved this, and it was done';

/** How it is told of one that was done, perhaps, or by the person themselves. */
export const NOT_TO_REPEAT = 'it must not be repeated unasked';

/** In the place of what a step has made, when the app has answered with an error. */
export const ANSWERED_WITH_ERROR = 'an error';

/** How it is told of one that still waits. */
export const TOLD_AS_WAITING = 'This was put before the person, and has not been done';

/** How the AI is told of any step, and what became of it. */
export const TOLD_AS = {
  done: TOLD_AS_DONE,
  doneByPerson: `The person has pressed this on the page themselves, perhaps with other values than these, so ${NOT_TO_REPEAT}`,
  savedByPerson: `The person has saved this in Calendar themselves, without sending invitations, so ${NOT_TO_REPEAT}`,
  answeredWithError:
    'The person approved this and it was sent, but the app answered with an error, so it was probably not done',
  refused: 'The person refused this, and it was not done',
  replaced: 'This was not done: the person’s next message took its place or left it out',
  expired: 'This can no longer be approved, and it was not done',
  unknown: `This was begun, and nobody knows whether it was done; ${NOT_TO_REPEAT}`,
  waits: TOLD_AS_WAITING,
  justRefused: 'The person has refused this, and it is not done',
  notBegun: 'The person has asked for this, and it has not been done',
} as const;

/** Whether a message only tells the AI of steps. Nobody has said that in the conversation. */
export const tellsOfSteps = (text: string) => Object.values(TOLD_AS).some((as) => text.startsWith(as));

/**
 * The sentence behind an answer that may seem to have changed what waits. By the time the answer is there,
 * the person may have decided that, and then the sentence goes.
 */
export const PRESS_TO_GO_AHEAD =
  ' What waits for you is still as it was shown: press its button to go ahead, or say again what to change.';

/** The whole remark. Nothing of it is true any more once the person has approved what waited. */
export const STILL_AS_SHOWN = `*Nothing was saved, sent or changed just now.${PRESS_TO_GO_AHEAD}*`;

/** What the card of a proposal shows in a way of its own. */
export type PreviewKind =
  | 'calendar_invitation'
  | 'email_messages'
  | 'generated_image'
  | 'google_doc_edit'
  | 'page_action'
  | 'text_file'
  | 'wordpress_post';

/** What the card of a proposal shows of it. Of one that was saved, nobody has checked what the members hold. */
export interface ApprovalPreview {
  readonly kind?: PreviewKind;
  readonly summary?: string;
  /** All that is sent, and whether some of it was too long to be shown to its end. */
  readonly fields?: readonly { readonly [Name in keyof ShownField]?: unknown }[];
  readonly isCut?: boolean;
  /** What is changed or deleted, as it was. No card shows it: it is for whoever is asked to put it back. */
  readonly before?: readonly string[];
  /** The calls that are made. */
  readonly requests?: readonly { readonly method: string; readonly path: string; readonly body?: unknown }[];
  readonly provider?: string;
  readonly costPreview?: unknown;
  readonly messages?: readonly EmailMessage[];
  readonly event?: InvitationReview;
  /** Of a page: saving anything else there may send this along. */
  readonly mayGoAlong?: boolean;
  /** Of a file: its name and its whole text, and the lines that change. */
  readonly name?: string;
  readonly text?: string;
  readonly changes?: string;
  /** Of a document, which may be a post. */
  readonly documentTitle?: string;
  readonly edits?: readonly ShownEdit[];
  readonly dataUrl?: string;
  readonly document?: { readonly title?: unknown; readonly html?: unknown };
  readonly title?: string;
  readonly status?: string;
  readonly destination?: string;
  readonly destinationLabel?: string;
  readonly mayBeThere?: boolean;
  readonly isAnother?: boolean;
}

/**
 * A change of a document, to be shown: as the model wrote it or an earlier version kept it, with what stands before and
 * after the place.
 */
export type ShownEdit = {
  readonly [Name in
    | keyof ReplyForms['planGoogleDocEdits']['data']['edits'][number]
    | 'replacementText'
    | 'before'
    | 'after']?: unknown;
};

export interface ShownField {
  readonly label: string;
  readonly value: string;
}

/** What a step does, where and to whom, in words of our own: no model and no page can dictate them. */
export interface ProposalSubject {
  /** `Create rain.txt`, `Press “Transfer money”`, `Send an email` */
  readonly what: string;
  /** The app, the site or the folder. */
  readonly where: string;
  /** Everybody who gets it, not only the first. */
  readonly toWhom: readonly string[];
}

/** What became of a question whether a step may be done. It stays with the message that asked. */
export interface ProposalDecision {
  /** Such as "Discarded". */
  readonly text: string;
  /** The step. */
  readonly what: string;
  readonly isApproved: boolean;
  /** ISO time. */
  readonly at: string;
  /** What was decided about, as the card showed it. Absent when it could not be kept whole. */
  readonly shown?: Pick<ProposalSubject, 'where' | 'toWhom'> & {
    readonly approvalPreview: ApprovalPreview;
  };
}

/** What the person is changing in a proposal and has not had reviewed yet. */
export interface ProposalDraft {
  /** The one detail that is changed; all of them without it. */
  readonly field?: string;
  /** None once they have discarded their changes. */
  readonly values: Readonly<Record<string, string | number | boolean>>;
}

/** A proposal as every surface that shows it draws it. The token that approves it is its one name. */
export interface ProposalStanding {
  readonly approvalToken: string;
  readonly threadId: string;
  /** The turn that came to the step. */
  readonly turnId: string;
  /** Which of the person's messages that turn answered, the first being 1. Absent for a step that no turn came to. */
  readonly question?: number;
  /** The task is one of a private window. */
  readonly privateSession: boolean;
  readonly state: ProposalState;
  readonly subject: ProposalSubject;
  /** The beginning of what is sent. It tells the step from another that does the same in the same place. */
  readonly about?: string;
  /** By what the app knows that which the step has made there, such as "id: 7", or `ANSWERED_WITH_ERROR`. Never words of the app's. */
  readonly given?: string;
  /** Steps of the same task that were approved before it have run, so "nothing was changed" would be wrong. */
  readonly hasEarlierSteps: boolean;
  /** ISO times. */
  readonly proposedAt: string;
  readonly settledAt: string | null;
  /** Null when waiting for the person never invalidates it. */
  readonly expiresAt: string | null;
  /** What to say in place of the buttons. While it waits: what has become of an approval, beside them. */
  readonly note: string | null;
  /** Absent when nothing was changed in it. */
  readonly draft?: ProposalDraft;
}

/** What every window is told when a proposal is made or changes. */
export type ProposalChange = Pick<
  ProposalStanding,
  'approvalToken' | 'threadId' | 'turnId' | 'privateSession' | 'state' | 'note' | 'draft'
> & {
  /** The step is done, and the rest of its task still runs. */
  readonly isDone?: true;
};

/** What a conversation keeps of a yes and of a no. What came of a yes stands below, and may be that nobody knows. */
export const APPROVED = 'Approved by you';
export const DISCARDED = 'Discarded';
export const NOT_COMPLETED = 'Approved, but not completed';
export const NOT_CONFIRMED = 'Result unconfirmed';

/** What the person may do themselves on the page where a step waits, which ends it. */
export const OWN_DEEDS = {
  pressed: {
    note: 'You have pressed this on the page yourself, so it is not done again.',
    kept: 'Done by you',
    told: TOLD_AS.doneByPerson,
  },
  saved_unsent: {
    note: 'You saved this in Calendar without sending invitations.',
    kept: 'Saved by you, not sent',
    told: TOLD_AS.savedByPerson,
  },
} as const;
export type OwnDeed = keyof typeof OWN_DEEDS;

/** What they have done, by the note of the step. */
export const ownDeedOf = ({ note }: { readonly note?: string | null }) =>
  Object.values(OWN_DEEDS).find((deed) => deed.note === note);

/** Said of a step that is asked for once more, when nobody knows what came of it before. */
export const MAY_HAVE_RUN = 'An earlier attempt may have gone through. Check before you approve.';

/** The note of a step that a message may have been meant to change which failed, or doesn't say so. */
export const NOT_UNDERSTOOD =
  'Not approved yet: your last message may have been meant to change this. Approve it only if it is still right.';

/** How a task ends with a step that was not carried out. A no is a good end, and so is a press of the person's own. */
export function endOfTask({ state, note }: Pick<ProposalStanding, 'state' | 'note'>) {
  const isDone = ownDeedOf({ note }) !== undefined;
  return {
    ok: state === 'refused' || state === 'replaced' || isDone,
    retryable: state === 'expired' && !isDone,
  };
}

/** Whether a message could not be worked on yet, because a step waits for approval on the page that it needs. */
export function waitsForDecision(execution: Partial<TaskExecution> | null | undefined): boolean {
  return execution?.reason === 'browser_page_awaits_approval' && !execution.retryable;
}
