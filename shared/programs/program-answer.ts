/** What a generated API program returns, if it does as it was told. */
export interface ProgramAnswer {
  readonly ok: boolean;
  readonly message: string;
  readonly summary?: string;
  readonly error?: unknown;
  /** There was nothing to write. */
  readonly noChangesNeeded?: boolean;
  /** Its message is a question. */
  readonly needsUserInput?: boolean;
  readonly scorecard?: readonly ScoredEntry[];
}

/** How somebody or something did, from 0 to 1 for each metric that has a weight. */
export interface ScoredEntry {
  readonly name: string;
  readonly components: Readonly<Record<string, number>>;
}
