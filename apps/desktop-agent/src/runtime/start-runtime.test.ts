import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('the HTTP client, slow to load, does not hold up the start', async () => {
  const entry = new URL('start-runtime.ts', import.meta.url).href;
  const script = `
    await import('${entry}');
    console.log(process.moduleLoadList.filter((name) => name.includes('undici')).length);
    process.exit();`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script]);
  expect(stdout.trim()).toBe('0');
});
