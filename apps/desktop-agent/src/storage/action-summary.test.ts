import { expect, test } from 'vitest';
import { actionFrom } from '#shared/turns/action-names.ts';

import { logAction } from './action-log.ts';
import { summarizeAction } from './action-summary.ts';

test.each([
  [{ action: actionFrom('jira_calendar') }, 'jira', null],
  [{ action: actionFrom('play_spotify') }, 'music', null],
  [{ action: actionFrom('sandboxed_browser_steps') }, null, 'browser'],
  [{ action: actionFrom('find'), source: 'jira_api' }, null, 'api'],
  [{ action: actionFrom('find'), reason: 'jira_api_required' as const, source: 'x' }, null, 'api_setup'],
  [{ action: actionFrom('browser'), route: { route: 'mcp' }, source: 'jira_api' }, null, 'mcp'],
  [{ source: 'gmail' }, null, 'gmail'],
])('%o tells the integration %s and the route %s', (execution, integration, route) => {
  expect(summarizeAction('do it', { ok: true, execution }, '')).toMatchObject({ integration, route });
});

test('the execution speaks before the result, and a start that is no time gives no duration', () => {
  const result = {
    ok: false,
    action: actionFrom('outer'),
    title: 'Outer',
    execution: { action: actionFrom('inner'), title: '' },
  };
  expect(summarizeAction('do it', result, 'soon')).toMatchObject({
    command: 'do it',
    action: 'inner',
    title: 'Outer',
    ok: false,
    status: 'blocked',
    url: null,
    durationMs: null,
    startedAt: 'soon',
  });
  const started = new Date(Date.now() - 5000).toISOString();
  expect(summarizeAction('', { ok: true }, started).durationMs).toBeGreaterThanOrEqual(5000);
});

test('a log that cannot be written holds nobody up', async () => {
  await expect(logAction('/dev/null', 'do it', { ok: true }, '')).resolves.toBeUndefined();
});
