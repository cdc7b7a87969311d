import { expect, test } from 'vitest';

import {
  isLikelyBillingExportTable,
  normalizeBigQueryDatasetId,
  normalizeGoogleCloudProjectId,
} from './google-cloud.ts';

test('only ids that Google Cloud gives out are taken', () => {
  const projects = [' my-project-1 ', 'My-project', 'abc', 'my-project-', `a${'b'.repeat(63)}`, null];
  expect(projects.map(normalizeGoogleCloudProjectId)).toEqual(['my-project-1', '', '', '', '', '']);
  const datasets = ['billing_2024', '_private', '2024_billing', 'a-b', '`; drop'];
  expect(datasets.map(normalizeBigQueryDatasetId)).toEqual(['billing_2024', '_private', '', '', '']);
});

test.each([
  ['gcp_billing_export_v1_0123AB_4567CD', true],
  ['GCP_BILLING_EXPORT_RESOURCE_V1_X', true],
  ['cloud_pricing_export', true],
  ['gcp_billing_export_v2_x', false],
  ['my_billing_export', false],
])('the table %s holds billing data: %s', (table, expected) => {
  expect(isLikelyBillingExportTable(table)).toBe(expected);
});
