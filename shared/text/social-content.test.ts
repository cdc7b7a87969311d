import { expect, test } from 'vitest';

import { resolveSocialImagePlan } from './social-image-plan.ts';
import { socialSections } from './social-sections.ts';

test('sections keep within their bounds, and a bad one leaves no room for the next', () => {
  const section = { id: 'x', label: 'X'.repeat(100), posts: Array(9).fill({}) };
  const sections = [
    { ...section, id: 'LinkedIn' },
    null,
    { ...section, posts: {} },
    ...Array(7).fill(section),
  ];
  const read = socialSections({ sections });
  expect(read).toHaveLength(5);
  expect(read[0]).toEqual({ id: 'x', label: 'X'.repeat(80), description: '', posts: Array(6).fill({}) });
});

test('results saved with two channels are still read', () => {
  const read = socialSections({ linkedinPosts: [{ text: 'Hello' }] });
  expect(read.map(({ id, posts }) => [id, posts])).toEqual([
    ['linkedin', [{ text: 'Hello' }]],
    ['x', []],
  ]);
});

const drawn = { text: 'A', visual: { required: true, prompt: 'A cat' } };
const plain = { text: 'B', visual: { required: false, prompt: 'A dog' } };
const content = { sections: [{ posts: [plain, drawn] }] };
const first = { sectionIndex: 0, postIndex: 1 };

test('a plan chooses the very posts that ask for a picture', () => {
  expect(resolveSocialImagePlan(content, [first])[0]).toBe(drawn);
  expect([undefined, []].map((plan) => resolveSocialImagePlan(content, plan))).toEqual([[], []]);
});

test.each([
  [null, 'Invalid social image plan.'],
  [Array(7).fill(first), 'Invalid social image plan.'],
  [[{ ...first, prompt: 'A cat' }], 'Invalid social image reference.'],
  [[{ sectionIndex: 8, postIndex: 0 }], 'Invalid social image reference.'],
  [[first, first], 'Invalid social image target.'],
  [[{ sectionIndex: 0, postIndex: 0 }], 'Invalid social image target.'],
  [[{ sectionIndex: 1, postIndex: 0 }], 'Invalid social image target.'],
])('a plan is refused whole: %j', (plan, message) => {
  expect(() => resolveSocialImagePlan(content, plan)).toThrow(message);
});
