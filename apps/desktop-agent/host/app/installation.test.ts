import { expect, test } from 'vitest';

import { startCommand } from './installation.ts';

test.each([
  ['/opt/orvanta/resources', 'orvanta'],
  ['/home/ann/orvanta/resources', '/home/ann/orvanta/orvanta'],
  ["/home/ann/Ann's apps/resources", `'/home/ann/Ann'\\''s apps/orvanta'`],
])('a terminal finds the copy of %s by its command', (resourcesFolder, command) => {
  const copy = { version: '1.0.0', packaged: true, store: undefined, resourcesFolder };
  expect(startCommand({ ...copy, applicationFolder: `${resourcesFolder}/app` })).toBe(command);
});
