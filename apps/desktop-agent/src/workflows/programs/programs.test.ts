/*
 * Tests the weighting of scores with its Markdown table, and the cache of programs on a real
 * temporary folder that is removed after the test.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { readWorkflowProgram, saveWorkflowProgram, workflowProgramKey } from './program-cache.ts';
import { calculateWorkflowScores, scorecardMarkdown } from './scorecards.ts';

const weights = { quality: 60, price: 40 };

test('signals are weighted into a table, and one that is missing is refused', () => {
  // A third of 60 gives 20.00 and the whole of 40 gives 40.00, together 60.00. The bar in the name
  // becomes a blank, since it would split the cell.
  const rows = calculateWorkflowScores([{ name: 'A|B', components: { price: 1, quality: 1 / 3 } }], weights);
  expect(
    scorecardMarkdown(rows, weights, { heading: '## Scores', nameColumn: 'Vendor', totalColumn: 'Total' }),
  ).toBe(
    '## Scores\n\n| Vendor | quality /60 | price /40 | Total |\n| --- | ---: | ---: | ---: |\n| A B | 20.00 | 40.00 | 60.00 |',
  );
  // One value above the range, one number given as text, and one that is absent.
  for (const price of [1.2, '0.5', undefined]) {
    expect(() =>
      calculateWorkflowScores([{ name: 'A', components: { quality: 1, price } }], weights),
    ).toThrow('for price;');
  }
});

test('a program is kept for one account, without its inputs, and only when it reads', async () => {
  const rootDir = await mkdtemp(join(tmpdir(), 'programs-'));
  onTestFinished(() => rm(rootDir, { recursive: true }));
  const keyFor = (provider: string, policyRevision = 'a'.repeat(64)) =>
    workflowProgramKey({ definitionHash: 'h', provider, goal: 'g', policyRevision });
  const plan = { provider: 'jira', risk: 'read_only', summary: '', code: 'return 1' };

  // The cast lets an extra member past the type check, to show that saving copies only the members
  // it knows.
  await saveWorkflowProgram(rootDir, keyFor('ada'), { ...plan, input: 'private' } as typeof plan);
  await saveWorkflowProgram(rootDir, keyFor('bob'), { ...plan, risk: 'state_change' });
  expect(await readWorkflowProgram(rootDir, keyFor('ada'))).toEqual(plan);
  expect(await readWorkflowProgram(rootDir, keyFor('bob'))).toBeNull();
  // The revision must be 64 lowercase hex digits, so capitals yield no key.
  expect(keyFor('ada', 'A'.repeat(64))).toBeNull();
});
