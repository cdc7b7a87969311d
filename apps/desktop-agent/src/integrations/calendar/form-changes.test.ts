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
const CY = 'cy@example.com';
const withCy = { attendees: [ADA, BOB, CY], added: [CY] };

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
    'described by hand, and refused by request',
    { description: 'Bring it' },
    {},
    { description: '' },
    'No description please, and at 11:30',
  ],
  [
    'a guest taken out by hand, one added by request',
    { attendees: [ADA] },
    { attendees: [ADA, BOB, CY] },
    { attendees: [ADA, CY] },
  ],
  [
    'a guest added by hand, another taken out by request',
    withCy,
    { attendees: [ADA] },
    { attendees: [ADA, CY] },
  ],
  [
    'a guest added by hand, and refused by request',
    withCy,
    { attendees },
    { attendees },
    'Not Cy@example.com.',
  ],
])(
  'an invitation that was %s keeps both changes, or the later one',
  (_, byHand, byRequest, expected, words = '') => {
    const asked = { ...EARLIER, ...byRequest };
    const form = { attendees, added: [], ...byHand };
    expect(withFormChanges(asked, EARLIER, form, words)).toEqual({ ...asked, ...expected });
  },
);
