import type { PermissionRequest } from './execution.ts';

/** Leave that the user gave for one exact step. */
export interface PermissionGrant extends PermissionRequest {
  key: string;
  /** ISO times. */
  grantedAt: string;
  expiresAt: string;
  /** Good for the next attempt only. */
  consumeOnUse: boolean;
}

/** For how many days leave may be remembered. */
export const RETENTION_DAYS = [1, 30, 90, 365] as const;
export type RetentionDays = (typeof RETENTION_DAYS)[number];

export interface PermissionSettings extends AnalyticsConsentSettings {
  retentionDays: RetentionDays;
}

export interface AnalyticsConsentSettings {
  analyticsConsent: 'unset' | 'granted' | 'denied';
  /** ISO time, or null when the user never chose. */
  analyticsConsentUpdatedAt: string | null;
}
