import { withoutAbsent } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { Credentials } from '../credentials/credentials.ts';
import { type BrokerSession, readBrokerSession } from './broker-session.ts';
import { desktopDeviceInfo } from './device-info.ts';
import { atEnrollmentStage, type CredentialState, type EnrollmentMetadata } from './enrollment-failure.ts';
import type { RequestSession } from './session-requests.ts';

/** An account that the service has created for this device. */
export interface Enrollment {
  readonly session: BrokerSession;
  readonly metadata: EnrollmentMetadata;
}

export interface EnrollmentTools {
  readonly env: EnvironmentVariables;
  readonly credentials: Pick<Credentials, 'verifySecureStorageAccess'>;
  readonly getOrCreateInstallationId: () => Promise<string>;
  readonly requestSession: RequestSession;
}

/** Creates an account, once it is certain that its credential can be kept. */
export async function enrollDevice(
  { env, credentials, getOrCreateInstallationId, requestSession }: EnrollmentTools,
  {
    credentialState,
    referralCode,
    requireCurrent,
  }: {
    readonly credentialState: CredentialState;
    readonly referralCode?: string;
    /** Fails once the enrolment is no longer wanted. */
    readonly requireCurrent: () => void;
  },
): Promise<Enrollment> {
  const known = { credentialState };
  await atEnrollmentStage('storage_preflight', known, () => credentials.verifySecureStorageAccess());
  const installationId = await atEnrollmentStage('installation_identity', known, getOrCreateInstallationId);
  // The user may have taken any time to let us use the storage.
  requireCurrent();
  const body = withoutAbsent({
    installationId,
    deviceInfo: desktopDeviceInfo({ env }),
    referralCode: referralCode?.trim() || undefined,
  });
  const reply = await atEnrollmentStage('enrollment_request', known, () =>
    requestSession('/auth/v1/enroll', body),
  );
  const { requestId, clientRequestId, httpStatus: enrollmentHttpStatus } = reply;
  const metadata = { requestId, clientRequestId, enrollmentHttpStatus, credentialState };
  return atEnrollmentStage('enrollment_response', metadata, () => {
    requireCurrent();
    return { session: readBrokerSession(reply.session), metadata };
  });
}
