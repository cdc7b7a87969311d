import { expect, test } from 'vitest';

import { parseReply } from '../ai/replies/replies.ts';
import { membersOf } from '../checks.ts';
import { httpsJobUrl, sourcedJobCandidates, uniqueJobCandidates } from './job-candidates.ts';

const job = {
  title: 'Pilot',
  company: 'Air',
  applyUrl: 'https://air.example/jobs/1',
  meetsPreferences: true,
};
const sources = [{ url: 'https://AIR.example/Jobs/1/?ref=x' }, { url: 'http://air.example/jobs/2' }];
const sourceUrls = ['https://air.example/jobs/1', 'https://uncited.example/'];

const sourced = (data: object) =>
  sourcedJobCandidates(membersOf(parseReply('researchJobListingsWithAI', { data }).data));

test('keeps jobs whose application page is cited', () => {
  const research = { jobs: [{ ...job, sourceUrls }], sources };
  expect(sourced(research)).toEqual([{ ...job, sourceUrls, evidence: ['https://air.example/jobs/1'] }]);
  const asText = { results: [{ value: JSON.stringify(job), sourceUrls }, { value: '{' }], sources };
  expect(sourced(asText)).toHaveLength(1);
});

test.each([
  [{ applyUrl: 'https://air.example/jobs/9' }],
  [{ applyUrl: 'http://air.example/jobs/1' }],
  [{ meetsPreferences: 'yes' }],
  [{ company: '' }],
  [{ sourceUrls: ['https://uncited.example/'] }],
])('drops a job that is not proven or not wanted: %j', (changes) => {
  expect(sourced({ jobs: [{ ...job, sourceUrls, ...changes }], sources })).toEqual([]);
});

test('tells the same job by what it is or where one applies', () => {
  const candidates = [
    { company: 'Air', title: 'Pilot', applyUrl: 'https://a.example/1' },
    { company: ' AIR ', title: 'pilot', applyUrl: 'https://a.example/2' },
    { company: 'Air', title: 'Co-pilot', applyUrl: 'https://a.example/1?from=ad' },
    { company: 'Air', title: 'Cook', applyUrl: 'https://a.example/1/' },
    { company: 'Air', title: 'Clerk', applyUrl: 'https://a.example/3' },
  ];
  expect(uniqueJobCandidates(candidates)).toEqual([candidates[0], candidates[3], candidates[4]]);
  expect(uniqueJobCandidates(candidates, 1)).toEqual([candidates[0]]);
});

test.each([
  ['HTTPS://A.example:443', 'https://a.example/'],
  ['https://me@a.example/', null],
  ['javascript:alert(1)', null],
  [undefined, null],
])('reads the address %j', (address, expected) => {
  expect(httpsJobUrl(address)).toBe(expected);
});
