import { expect, test } from 'vitest';
import { createAuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import { authorizationRecoveryActions } from '../../../page/results/authorization-actions.ts';
import { actionAttributes } from './action-attributes.ts';

test('the button that reconnects an app names it: how its sign-in stands is asked when it is pressed', () => {
  const asked = { service: 'Ledgerly', url: 'https://login.test/', command: 'Which invoices are open?' };
  const recovery = createAuthorizationRecovery({ ...asked, state: 'reconnect' });
  const execution = { reason: 'provider_login_required' } as const;
  const [action = {}] = authorizationRecoveryActions(recovery, execution, () => '');
  expect(actionAttributes(action, '')).toMatchObject({ 'data-provider': 'Ledgerly' });
});
