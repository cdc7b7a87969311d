import { membersOf } from '../checks.ts';

/** The version of the service's workflow requests and answers. */
export const WORKFLOW_API_SCHEMA_VERSION = 1;

export function requireWorkflowApiSchemaVersion(input: unknown): typeof WORKFLOW_API_SCHEMA_VERSION {
  if (Number(membersOf(input).schemaVersion) !== WORKFLOW_API_SCHEMA_VERSION) {
    throw new Error(`Workflow API requires schemaVersion ${WORKFLOW_API_SCHEMA_VERSION}.`);
  }
  return WORKFLOW_API_SCHEMA_VERSION;
}
