import { join, relative } from 'node:path';
import { expect, test } from 'vitest';

import { commandLine } from './launch.ts';

test('a file is named by its full path, and whatever else a launch says stays as it is', () => {
  const file = join(import.meta.dirname, 'launch.test.ts');
  const others = ['https://one.example', 'file:///a.pdf', 'orvanta://home', '--flag', ''];
  const missing = join(import.meta.dirname, 'missing.html');
  const files = [file, missing];
  const named = [...files.map((each) => relative('', each)), ...files];
  expect(commandLine([...named, ...others])).toEqual([...files, ...files, ...others]);

  const servers = ['127.0.0.1:8080/a.html', 'localhost:3000', '[::1]:80/'];
  expect(commandLine(servers)).toEqual(servers.map((server) => `http://${server}`));
});
