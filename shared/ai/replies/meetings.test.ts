import { expect, test } from 'vitest';

import { parseReply } from './replies.ts';

const answer = { schemaVersion: 1, capability: 'send_calendar_invite' };
const ready = { ...answer, status: 'ready', ok: true, inputs: {} };
const asking = {
  ...answer,
  status: 'needs_input',
  ok: true,
  clarification: { message: 'When?', fields: ['startsAt'] },
};
const blocked = { ...answer, status: 'blocked', ok: false, error: { code: 'x', message: 'No.' } };

test.each<[boolean, unknown]>([
  [true, ready],
  [true, { ...ready, partialInputs: null }],
  [false, { ...ready, inputs: null }],
  [false, { ...ready, capability: ' ' }],
  [false, { ...ready, schemaVersion: '1' }],
  [true, asking],
  [true, { ...asking, clarification: { message: 'What?', fields: [] } }],
  [true, { ...asking, partialInputs: { title: 'Lunch', durationMinutes: 1_440, addGoogleMeet: false } }],
  [false, { ...asking, partialInputs: null }],
  [false, { ...asking, partialInputs: { durationMinutes: 1_441 } }],
  [false, { ...asking, partialInputs: { location: 'Here' } }],
  [false, { ...asking, partialInputs: { startsAt: 'noon' } }],
  [false, { ...asking, clarification: { message: ' ', fields: [] } }],
  [true, blocked],
  [false, { ...blocked, ok: true }],
  [false, { ...blocked, partialInputs: {} }],
  [false, { ...blocked, status: 'later' }],
  [false, null],
])('the details of an invitation may be used (%s): %j', (isUsable, reply) => {
  expect(parseReply('extractCalendarInviteInputs', reply) !== null).toBe(isUsable);
});
