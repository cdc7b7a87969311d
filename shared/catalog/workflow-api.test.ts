/*
 * Checks that the version may arrive as the text '1' yet comes back as a number, and that others
 * throw.
 */
import { expect, test } from 'vitest';

import { requireWorkflowApiSchemaVersion } from './workflow-api.ts';

test('speaks one version only', () => {
  expect(requireWorkflowApiSchemaVersion({ schemaVersion: '1' })).toBe(1);
  for (const input of [undefined, {}, { schemaVersion: 2 }]) {
    expect(() => requireWorkflowApiSchemaVersion(input)).toThrow('Workflow API requires schemaVersion 1.');
  }
});
