import { textOf } from '../checks.ts';

export const EMAIL_VERIFICATION_DELIVERY_UNAVAILABLE =
  "We couldn't send the verification email right now. Please try again in a few minutes.";

/** Words by which the service's own machinery shows through an error. */
const INFRASTRUCTURE =
  /command failed|gcloud|print-access-token|reauthentication|non-interactive|service account|iamcredentials|metadata\.google|oauth2\.googleapis\.com/i;

/** Whether a message tells of the service's inside and so is none for the user. */
export function containsPrivateAccountInfrastructureDetail(message: unknown): boolean {
  return INFRASTRUCTURE.test(textOf(message));
}
