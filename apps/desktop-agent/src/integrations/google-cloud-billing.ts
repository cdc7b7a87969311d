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
