import { expect, test } from 'vitest';

import { validateHostedSkills } from './hosted-skills.ts';

const skill = {
  id: 'orvanta.mail',
  name: 'Mail',
  action: 'send_email',
  risk: 'state_change',
  executionPreference: ['browser'],
  domains: [],
  runtimeCompatibility: { min: '1.0.0' },
};

test('hands on only what the desktop needs of a skill', () => {
  const published = {
    ...skill,
    api: { planned: true, costPerCall: 3 },
    browserWorkflow: { url: 'https://a.b', owner: 'x' },
    runtimeCompatibility: { min: '1.0.0', max: '2.0.0' },
    notes: 'x',
  };
  expect(validateHostedSkills([published])).toEqual([
    { ...skill, api: { planned: true }, browserWorkflow: { url: 'https://a.b' } },
  ]);
});

test.each([
  [[skill, { ...skill, id: 'Orvanta.Mail' }], 'Duplicate hosted skill identity.'],
  [[{ ...skill, priority: 1_001 }], 'Invalid hosted skill priority.'],
  [[{ ...skill, composerVisible: 'yes' }], 'Invalid hosted skill visibility.'],
  [[{ ...skill, runtimeCompatibility: undefined }], 'Invalid hosted skill runtime compatibility.'],
  [[{ ...skill, risk: 'harmless' }], 'Skill risk is invalid.'],
])('refuses skills it cannot tell apart, place or run: %#', (skills, message) => {
  expect(() => validateHostedSkills(skills)).toThrow(message);
});
