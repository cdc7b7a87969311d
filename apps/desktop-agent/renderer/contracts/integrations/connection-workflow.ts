/** A service that is to be connected, and the automation that is paused until then. */
export interface PendingIntegrationWorkflow {
  readonly integration: string;
  /** Empty when none waits. */
  readonly runId: string;
  readonly workflowName: string;
}

/** Tells on the Connections page of an automation that waits for a connection. */
export interface ConnectionWorkflowFeature {
  /** Null takes the banner away. */
  renderPending(pending: PendingIntegrationWorkflow | null, onContinue?: () => unknown): void;
}
