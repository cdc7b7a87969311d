import { expect, test } from 'vitest';

import { repeatTextChange, textChange } from './text-change.ts';

const LOG = 'Week 50\nWeek 51\n';

test.each<[string, string, string, string, string | null]>([
  ['added at the end', LOG, `${LOG}Ran 5 km`, `${LOG}Best week`, `${LOG}Best week\nRan 5 km`],
  ['added at the start', 'Old news', 'New!\nOld news', 'Other news', 'New!\nOther news'],
  ['added at the start, in like words', 'Ran 5 km', 'Ran 6 km\nRan 5 km', 'Ran 4 km', 'Ran 6 km\nRan 4 km'],
  ['put between', 'Tea\nMilk', 'Tea\nEggs\nMilk', 'Bread\nTea\nMilk\nJam', 'Bread\nTea\nEggs\nMilk\nJam'],
  ['put where another line is now', 'Tea\nMilk', 'Tea\nEggs\nMilk', 'Tea\nJam\nMilk', null],
  ['put in one of several like places', '- \n- \n- ', '- \n- Tea\n- ', '- \n- \n- ', '- \n- Tea\n- '],
  ['corrected', 'Anna: 5 km\nBo', 'Anna: 6 km\nBo', 'Anna: 5 km\nBo\nCy', 'Anna: 6 km\nBo\nCy'],
  [
    'filled in below a date',
    'May 1\nHours: 0\nBo',
    'May 1\nHours: 8\nBo',
    'May 8\nHours: 0\nBo',
    'May 8\nHours: 8\nBo',
  ],
  ['corrected in a longer number', 'Bo\nHours: 1', 'Bo\nHours: 8', 'Bo\nHours: 12', null],
  ['corrected in what is gone', 'Anna: 5 km\nBo', 'Anna: 6 km\nBo', 'Bo\nCy', null],
  ['added already', LOG, `${LOG}Ran 5 km`, `${LOG}Ran 5 km\nBest week`, `${LOG}Ran 5 km\nBest week`],
  ['added to what has been emptied', LOG, `${LOG}Ran 5 km`, '', `${LOG}Ran 5 km`],
  ['added with signs of patterns', 'Hi (you)', 'Hi (you) + me?', 'Hi [all]', 'Hi [all] + me?'],
])('what was %s is done again, and what others wrote stays', (_what, was, text, now, expected) => {
  const change = textChange(was, text);
  expect(change && repeatTextChange(text, change, now)).toBe(expected);
});

test.each([
  ['', 'Dear all'],
  ['Dear all,\nsee you', 'Hi Bo,\nno news'],
  ['4', '42'],
  ['To do', 'Done'],
  ['Week 52', 'Week 53'],
])('“%s” that became “%s” was written anew', (was, text) => {
  expect(textChange(was, text)).toBeUndefined();
});
