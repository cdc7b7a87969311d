/** Which window shows a task and which runs it. A window goes by the id of its own page. */
export interface TaskSession {
  readonly taskId: string;
  profileId: string;
  /** Once true, it stays so. */
  privateSession: boolean;
  /** Shows its questions and takes the answers. */
  ownerWindowId: string | null;
  /** Runs its turns. */
  executionWindowId: string | null;
  /** Rises when the task is handed over, and when what it waits for changes. */
  interactionEpoch: number;
  /** What it waits for, as a page published it. */
  interaction: unknown;
  /** How it stands, as the executing window published it. */
  state: unknown;
  updatedAt: number;
}

export interface InteractionEpochs {
  readonly expectedEpoch?: number;
  /** Only fills in the question that was asked in this epoch. */
  readonly draftEpoch?: number;
}

export interface TaskSessionResult {
  readonly ok: boolean;
  readonly reason?: string;
  readonly ownerWindowId?: string;
  readonly interactionEpoch?: number;
}
