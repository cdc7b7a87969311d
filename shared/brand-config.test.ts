import { expect, test } from 'vitest';

import { BRAND_DOMAIN, BRAND_NAME, productNameForEnvironment, renderBrandTemplate } from './brand-config.ts';

test('fills every known placeholder and leaves the others', () => {
  expect(renderBrandTemplate('{{BRAND_NAME}} is {{BRAND_NAME}} on {{BRAND_DOMAIN}}, {{ASSET_VERSION}}')).toBe(
    `${BRAND_NAME} is ${BRAND_NAME} on ${BRAND_DOMAIN}, {{ASSET_VERSION}}`,
  );
  expect(renderBrandTemplate(7)).toBe('7');
});

test('names the environment only where it has a label', () => {
  expect(productNameForEnvironment('local')).toBe(`${BRAND_NAME} Local`);
  expect(productNameForEnvironment('production')).toBe(BRAND_NAME);
});
