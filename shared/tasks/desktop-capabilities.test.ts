import { expect, test } from 'vitest';

import {
  hasDesktopCapabilities,
  normalizeDesktopCapabilities,
  requiredCapabilitiesForStep,
} from './desktop-capabilities.ts';

test('a step is taken only where everything it needs is there', () => {
  const offered = [
    ' browser.verify_form_draft ',
    'mail.send',
    'browser.verify_form_draft',
    'resume.read_saved',
  ];
  expect(normalizeDesktopCapabilities(offered)).toEqual(['browser.verify_form_draft', 'resume.read_saved']);
  const fill = requiredCapabilitiesForStep({ op: 'fill_candidate_field' });
  expect(hasDesktopCapabilities(offered, fill)).toBe(false);
  expect(hasDesktopCapabilities([...offered, 'browser.fill_candidate_field'], fill)).toBe(true);
  expect(hasDesktopCapabilities([], requiredCapabilitiesForStep({ op: 'open' }))).toBe(true);
});
