/*
 * Guards the link between the default Home cards and the workflows that they start.
 */
import { expect, test } from 'vitest';
import { defaultHomeCards } from '#shared/home/default-cards.ts';
import { workflows } from './catalogs.ts';

test('the automations behind the cards of Home are in the catalogue', () => {
  const behindCards = defaultHomeCards.flatMap(({ workflowId }) => workflowId ?? []);
  expect(workflows.map(({ id }) => id)).toEqual(expect.arrayContaining(behindCards));
  // An empty list would satisfy the check above without proving anything.
  expect(behindCards).not.toEqual([]);
});
