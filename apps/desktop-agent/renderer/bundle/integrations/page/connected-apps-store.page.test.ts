import { expect, test } from 'vitest';
import { groupConnectedAppAccounts, type ListedApp } from './connected-apps-store.ts';

const on = (id: string) => ({ id, appId: 'app', status: 'connected' });
const off = (id: string, more?: object) => ({ id, appId: 'app', status: 'disconnected', ...more });

test.for([
  [[off('a'), on('c'), on('b')], 'b', ['c', 'b']],
  [[off('b'), on('c')], 'c', ['c']],
  [[off('a'), off('b'), off('c', { preferredReconnect: true })], 'c', ['c']],
  [[off('b', { preferredReconnect: true }), off('c', { connectionState: 'awaiting_login' })], 'c', ['c']],
] as const)(
  'the account that the user picked is shown only while it is live (%#)',
  ([records, shown, offered]) => {
    expect(groupConnectedAppAccounts(records as unknown as ListedApp[], { app: 'b' })).toMatchObject([
      { connection: { id: shown }, accounts: offered.map((id) => ({ id })) },
    ]);
  },
);
