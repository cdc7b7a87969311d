import { expect, test } from 'vitest';

import { parsePlannedTurn } from './plan.ts';

test('a plan keeps what it has, also the inputs of its action and members that nobody here reads', () => {
  const plan = {
    status: 'ready',
    action: 'send_email',
    task: { action: 'send_email', service: null, recipient: 'jo@shop.test' },
    goal: { effect: 'state_change' },
    confidence: 0.9,
  };
  expect(parsePlannedTurn(plan)).toStrictEqual(plan);
});

test('a member of the wrong kind counts as left out, and takes nothing else with it', () => {
  const plan = parsePlannedTurn({
    status: 'perhaps',
    action: 'open_url',
    goal: 'Open it',
    task: { url_or_query: 'shop.test', service: { name: 'Shop' }, taskPlan: { steps: 'two' } },
    missing_fields: 'none',
  });
  expect(plan).toEqual({ action: 'open_url', task: { url_or_query: 'shop.test' } });
  expect(parsePlannedTurn('no plan')).toEqual({});
});
