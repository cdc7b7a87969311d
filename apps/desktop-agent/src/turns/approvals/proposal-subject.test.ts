import { expect, test } from 'vitest';

import { proposalSubject, valuesInTrueOrder } from './proposal-subject.ts';

test('no mark in a name makes a card read as something else', () => {
  const subject = {
    what: 'Create invoice\u202efdp.sh',
    where: '\u2067team\u2069.example',
    toWhom: ['\u202demma@team.example'],
  };
  const permission = { action: 'create_workspace_file', risk: 'state_change', domain: 'local' } as const;
  expect(proposalSubject({ ok: false, subject }, { ...permission, scope: '', label: '' })).toEqual({
    what: 'Create invoicefdp.sh',
    where: 'team.example',
    toWhom: ['emma@team.example'],
  });
  const field = { label: 'Code', value: '\u202e654321' };
  expect(valuesInTrueOrder({ fields: [field] })).toEqual({ fields: [{ label: 'Code', value: '654321' }] });
});
