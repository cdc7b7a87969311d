import { expect, test } from 'vitest';

import { parseReply } from './replies.ts';

const noPlan = { ok: false, data: { goal: '', page_url: '', requires_confirmation: false, steps: [] } };

test.each([
  ['no record', 'Sorry.', noPlan],
  ['a failure', { ok: false, error: 'Busy.' }, noPlan],
  [
    'members that are new, missing or of another kind',
    { ok: true, model: 'x', data: { risk: 'huge', steps: [{ op: 'goto', url: 5, tab: 2 }, 'Click.'] } },
    { ok: true, data: { ...noPlan.data, steps: [{ op: 'goto' }, { op: '' }] } },
  ],
])('a reply is read as far as it goes: %s', (_, reply, expected) => {
  expect(parseReply('planSandboxedBrowserSteps', reply)).toEqual(expected);
});
