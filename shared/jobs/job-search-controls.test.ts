import { expect, test } from 'vitest';

import { examplePolicy } from '../policy/example/example-policy.ts';
import { formatJobSearchScheduleTiming, jobSearchPresentation } from './job-search-controls.ts';
import { validateJobSearchPresentation } from './job-search-presentation.ts';
import { jobSearchInputRequirement } from './job-search-workflow.ts';

const example = examplePolicy().jobSearchPresentation;
const section = validateJobSearchPresentation({
  ...example,
  actionRules: [
    {
      when: { stage: ['results', 'review'] },
      actions: [
        { id: 'search', label: 'Search' },
        { id: 'cancel', label: 'Leave' },
      ],
    },
    { when: { hasResults: true }, actions: [{ id: 'search', label: 'Search again' }] },
    {
      when: { hasUnverified: true },
      actions: [{ id: 'verify_potential', label: 'Check {{unverifiedCount}}' }],
    },
    {
      when: { hasSelectedResume: false, hasResume: true },
      actions: [{ id: 'use_resume', label: '{{resumeName}}' }],
    },
  ],
  scheduleRules: [{ when: { stage: ['results'] }, actions: [{ id: 'daily', label: 'Daily' }] }],
});
const { scheduleTiming: _, ...untimed } = section;

test('offers each choice once, in its first place and its last words', () => {
  const controls = jobSearchPresentation(section, {
    stage: 'results',
    resume: { id: 'r', filename: 'cv.pdf' },
    inputs: { resumeId: 'none' },
    unverifiedJobs: [{}, {}],
  });
  expect(controls).toMatchObject({
    choices: [
      { id: 'search', label: 'Search again' },
      { id: 'cancel', label: 'Leave' },
      { id: 'verify_potential', label: 'Check 2' },
      { id: 'use_resume', label: 'cv.pdf' },
    ],
    scheduleDisabled: false,
    scheduleNote: example.copy.scheduleNote,
    brief: example.brief,
  });
});

test('knows an empty search from one that never ran', () => {
  const labels = (jobCount?: number) =>
    jobSearchPresentation(section, { stage: 'review', jobCount }).choices.map(({ label }) => label);
  expect(labels()).toEqual(['Search again', 'Leave']);
  expect(labels(0)).toEqual(['Search', 'Leave']);
});

test('asks to confirm a schedule with its time', () => {
  const scheduleOptions = { time: '09:00', timeZone: 'UTC', weekday: 0 };
  const state = { stage: 'confirm_schedule', cadence: 'weekly', scheduleOptions } as const;
  expect(jobSearchPresentation(section, state).scheduleNote).toBe(
    'Shall I search weekly at 09:00 (UTC) on Sunday?',
  );
  expect(jobSearchPresentation(section, { ...state, cadence: 'off' }).scheduleNote).toBe(
    example.copy.confirmOff,
  );
});

test('needs timing texts only for a time', () => {
  expect(formatJobSearchScheduleTiming(untimed, {}, 'weekly')).toBe('');
  expect(() => formatJobSearchScheduleTiming(untimed, { time: '09:00' }, 'daily')).toThrow(
    expect.objectContaining({ code: 'PRODUCT_POLICY_UNAVAILABLE' }),
  );
});

test('asks for the first input that is missing', () => {
  const missing = (hasPreferences: boolean, hasBackground: boolean) =>
    jobSearchInputRequirement(section.workflow!, { hasPreferences, hasBackground })?.copy;
  expect([missing(false, false), missing(true, false), missing(true, true)]).toEqual([
    'missingPreferences',
    'missingBackground',
    undefined,
  ]);
});
