import { expect, test } from 'vitest';

import { ADA, BOB } from '../testing/test-google.ts';
import { withFormChanges } from './form-changes.ts';

const at = (time: string) => Date.parse(`2027-01-${time}Z`);
const EARLIER = {
  title: 'Demo',
  description: '',
  start: at('06T10:00'),
  durationMinutes: 30,
  attendees: [ADA, BOB],
};
const { attendees } = EARLIER;

test.each([
  [
    'moved by hand, later by request',
    { start: at('07T10:00') },
    { start: at('06T13:00') },
    { start: at('07T13:00') },
  ],
  [
    'later by hand, longer by request',
    { start: at('06T11:00') },
    { durationMinutes: 60 },
    { start: at('06T11:00'), durationMinutes: 60 },
  ],
  ['renamed by both', { title: 'Demo day' }, { title: 'Show' }, { title: 'Show' }],
  [
    'described by both',
    { description: 'Bring it' },
    { description: 'Lunch is there' },
    { description: 'Bring it\nLunch is there' },
  ],
  [
    'a guest taken out by hand, one added by request',
    { attendees: [ADA] },
    { attendees: [ADA, BOB, 'cy@example.com'] },
    { attendees: [ADA, 'cy@example.com'] },
  ],
])('an invitation that was %s keeps both changes, or the later one', (_, byHand, byRequest, expected) => {
  const asked = { ...EARLIER, ...byRequest };
  expect(withFormChanges(asked, EARLIER, { attendees, ...byHand })).toEqual({ ...asked, ...expected });
});
