/** What a generated API program gives `api.request`. */
export interface ProgramRequest {
  readonly method?: string;
  readonly path: string;
  readonly query?: Readonly<Record<string, unknown>>;
  readonly body?: unknown;
}

/** The body of a request that makes a document of HTML. */
export interface DocumentUpload {
  readonly metadata: {
    readonly name: string;
    readonly mimeType: string;
    readonly parents?: readonly string[];
  };
  readonly contentType: string;
  readonly content: string;
}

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
