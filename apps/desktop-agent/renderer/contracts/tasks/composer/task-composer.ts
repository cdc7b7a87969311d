export interface FollowUpNotice {
  readonly phase: 'queued' | 'running';
  /** Follow-ups that still wait. */
  readonly count?: number;
}

/** The field in which a task goes on. */
export interface TaskComposerFeature {
  /** Tells in the field what became of a follow-up; gives the text for the status line. */
  renderFollowUp(notice: FollowUpNotice): { readonly status: string };
}
