/** An automation that is paused until a service is connected. */
export interface PendingIntegrationWorkflow {
  readonly integration: string;
  readonly runId: string;
  readonly workflowName: string;
}

/** Tells on the Connections page of an automation that waits for a connection. */
export interface ConnectionWorkflowFeature {
  /** Null takes the banner away. */
  renderPending(pending: PendingIntegrationWorkflow | null, onContinue?: () => unknown): void;
}
