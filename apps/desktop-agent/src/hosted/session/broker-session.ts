import { isFilledText, membersOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';

/** What the service gives a device that enrols, refreshes or recovers. */
export interface BrokerSession {
  readonly accessToken: string;
  /** Good for one refresh. */
  readonly refreshToken: string;
  readonly deviceId: string;
  readonly expiresIn?: unknown;
  readonly email?: unknown;
  readonly userId?: unknown;
  readonly organizationId?: unknown;
}

/** What may be told of the account. */
export interface PublicStatus {
  readonly connected: true;
  readonly email: unknown;
  readonly userId: unknown;
  readonly organizationId: unknown;
  readonly deviceId: string;
}

const THIRTY_DAYS_MS = 30 * 24 * 3_600_000;

export function readBrokerSession(value: unknown): BrokerSession {
  const { accessToken, refreshToken, deviceId, ...rest } = membersOf(value);
  if (!isFilledText(accessToken) || !isFilledText(refreshToken) || !isFilledText(deviceId)) {
    throw codedError('AUTH_RESPONSE_INVALID', 'Incomplete session');
  }
  return { ...rest, accessToken, refreshToken, deviceId };
}

/** How long the access token lasts. Nonsense must not make the device ask for a new one again and again. */
export function sessionLifetimeMs({ expiresIn }: BrokerSession): number {
  const ms = Number(expiresIn) * 1000;
  return ms > 0 ? Math.max(1000, ms) : THIRTY_DAYS_MS;
}

export function publicStatus({ deviceId, email, userId, organizationId }: BrokerSession): PublicStatus {
  return {
    connected: true,
    email: email ?? null,
    userId: userId ?? null,
    organizationId: organizationId ?? null,
    deviceId,
  };
}
