import { type EveryMember, isOneOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { type PermissionSettings, RETENTION_DAYS } from '#shared/turns/permissions.ts';

/** The stored settings, each with its default where the file holds nothing that could be meant. */
export function normalizePermissionSettings(stored: unknown): PermissionSettings {
  const { retentionDays, analyticsConsent, analyticsConsentUpdatedAt } = membersOf(
    stored as Unread<PermissionSettings>,
  );
  const updatedAt = textOf(analyticsConsentUpdatedAt);
  return {
    retentionDays: isOneOf(retentionDays, RETENTION_DAYS) ? retentionDays : 365,
    analyticsConsent: isOneOf(analyticsConsent, ['granted', 'denied'] as const) ? analyticsConsent : 'unset',
    analyticsConsentUpdatedAt: Number.isNaN(Date.parse(updatedAt)) ? null : updatedAt,
  } satisfies EveryMember<PermissionSettings>;
}
