/** What the hosted AI sends around the result of an operation. */
export interface OperationAnswer {
  readonly schemaVersion: 1;
  readonly events: unknown;
  readonly result: unknown;
  readonly cost?: unknown;
  readonly usage?: unknown;
}

/** What it answers a recording with. */
export interface TranscriptAnswer {
  readonly transcript: unknown;
  readonly cost?: unknown;
  readonly usage?: unknown;
}

export type CapabilityReply = OperationAnswer | TranscriptAnswer;
