/** Where a device can fail to get its account. */
export const ENROLLMENT_STAGES = Object.freeze([
  'storage_preflight',
  'credential_read',
  'installation_identity',
  'enrollment_request',
  'enrollment_response',
  'enrollment_persistence',
] as const);
export type EnrollmentStage = (typeof ENROLLMENT_STAGES)[number];

/** What is known of the attempt, for diagnostics alone. */
export interface EnrollmentMetadata {
  readonly credentialState: CredentialState;
  readonly requestId?: string | null;
  readonly clientRequestId?: string;
  readonly enrollmentHttpStatus?: number;
}

export type CredentialState = 'available' | 'incomplete' | 'invalid' | 'missing' | 'unreadable';

/**
 * Marks what fails in the work as the failure of an enrolment, which nothing repeats but the user: the service may
 * have created the account all the same, and would create another.
 */
export async function atEnrollmentStage<Result>(
  hostedAccessStage: EnrollmentStage,
  metadata: EnrollmentMetadata,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (cause) {
    const error = cause instanceof Error ? cause : new Error('Device registration could not be completed.');
    throw Object.assign(error, metadata, { automaticRetryAllowed: false, hostedAccessStage });
  }
}
