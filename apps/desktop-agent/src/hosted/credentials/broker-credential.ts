import { BRAND_NAME } from '#shared/brand-config.ts';
import type { SaveCredential } from './credential-access.ts';
import { emailOrNull, textOrNull } from './text-fields.ts';

/** What lets this device ask for access to its account. */
export interface BrokerCredential {
  readonly deviceId: string;
  readonly refreshToken: string;
  /** Of a refresh that has not been answered. */
  readonly refreshRequestId?: string;
  readonly email: string | null;
  readonly userId: string | null;
  readonly organizationId: string | null;
  readonly savedAt: string;
}

export type BrokerCredentialInput = { readonly [Field in keyof BrokerCredential]?: unknown };

export function createBrokerCredential(saveCredential: SaveCredential) {
  return {
    async saveBrokerCredential(input: BrokerCredentialInput): Promise<void> {
      const deviceId = textOrNull(input.deviceId);
      const refreshToken = textOrNull(input.refreshToken);
      const refreshRequestId = textOrNull(input.refreshRequestId);
      if (!deviceId || !refreshToken) throw new Error(`${BRAND_NAME} access credentials are incomplete.`);
      await saveCredential('orvan_broker', {
        deviceId,
        refreshToken,
        ...(refreshRequestId && { refreshRequestId }),
        email: emailOrNull(input.email),
        userId: textOrNull(input.userId),
        organizationId: textOrNull(input.organizationId),
        savedAt: new Date().toISOString(),
      });
    },
  };
}
