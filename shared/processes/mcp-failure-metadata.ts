const TRANSPORT_STAGES = Object.freeze(['initialize', 'initialized', 'list_tools', 'call_tool'] as const);

export interface McpFailureMetadata {
  readonly transportStage?: (typeof TRANSPORT_STAGES)[number];
  readonly httpStatus?: number;
}

/** All that diagnostics may know of a failed connection to a tool server: no reply, no address, no words. */
export function mcpFailureMetadata(details: unknown): McpFailureMetadata {
  const { transportStage, httpStatus } = (details ?? {}) as Record<keyof McpFailureMetadata, unknown>;
  const stage = TRANSPORT_STAGES.find((known) => known === transportStage);
  return {
    ...(stage && { transportStage: stage }),
    ...(isErrorStatus(httpStatus) && { httpStatus }),
  };
}

function isErrorStatus(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 400 && Number(value) <= 599;
}
