import type { ProviderConnectionStatus } from './tools.ts';

/** Google Cloud Billing cannot be connected in this build, or is used through the browser for now. */
export interface GoogleCloudUnavailable {
  readonly ok: boolean;
  readonly configured: false;
  readonly connected: false;
  readonly error: string;
  readonly mode?: 'browser_fallback';
  readonly provider?: string;
}

export type GoogleCloudStatus = ProviderConnectionStatus | GoogleCloudUnavailable;

export interface GoogleCloudSignIn {
  readonly ok: true;
  readonly needsLogin: true;
  /** The link is for the system's browser. */
  readonly externalLogin: boolean;
  readonly authorizationUrl: string;
  readonly provider?: string;
}

/** Whether a project holds a billing export. */
export type GoogleCloudPreflight =
  | {
      readonly ok: true;
      readonly connected: true;
      readonly ready: boolean;
      readonly projectId: string;
      readonly datasetCount: number;
      readonly datasets: readonly string[];
      readonly billingTables: readonly { readonly datasetId: string; readonly tableId: string }[];
      readonly message: string;
    }
  | { readonly ok: false; readonly connected: boolean; readonly ready?: false; readonly error: string };

/** The id when it is one a project can have, else the empty text. */
export function normalizeGoogleCloudProjectId(value: unknown): string {
  return matching(value, /^[a-z][a-z0-9-]{4,61}[a-z0-9]$/);
}

/** The id when it is one a dataset can have, else the empty text. */
export function normalizeBigQueryDatasetId(value: unknown): string {
  return matching(value, /^[A-Za-z_][A-Za-z0-9_]{0,1023}$/);
}

/** Whether a table looks like one that Google Cloud fills with billing data. */
export function isLikelyBillingExportTable(tableId: string): boolean {
  return /^(gcp_billing_export(_resource)?_v1_|cloud_pricing_export|cud_subscriptions_export)/i.test(tableId);
}

function matching(value: unknown, pattern: RegExp): string {
  const text = String(value ?? '').trim();
  return pattern.test(text) ? text : '';
}
