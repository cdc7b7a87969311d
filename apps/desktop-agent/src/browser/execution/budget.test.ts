import { expect, test } from 'vitest';

import { browserCollectionActionLimit, browserExecutionActionLimit } from './budget.ts';

test.each([
  [undefined, 24, 64],
  ['10', 10, 10],
  ['65', 24, 24],
  ['2.5', 24, 24],
  ['', 24, 24],
])('the setting %j allows %d actions, and %d to a task that collects', (setting, actions, collecting) => {
  const env = { ORVAN_BROWSER_MAX_ACTIONS: setting };
  expect([browserExecutionActionLimit(env), browserCollectionActionLimit(env)]).toEqual([
    actions,
    collecting,
  ]);
});
