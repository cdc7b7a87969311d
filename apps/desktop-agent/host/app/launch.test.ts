import { join, relative } from 'node:path';
import { expect, test } from 'vitest';

import { commandLine } from './launch.ts';

test('a file is named by its full path, and whatever else a launch says stays as it is', () => {
  const file = join(import.meta.dirname, 'launch.test.ts');
  const others = ['https://one.example', 'file:///a.pdf', 'orvanta://home', '--flag', 'missing.html', ''];
  expect(commandLine([relative('', file), file, ...others])).toEqual([file, file, ...others]);
});
