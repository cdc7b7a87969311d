// Everything that must hold before a change lands: types, lint, the builds, all tests.
// `npm test -- tabs` runs the tests of one area, in every room; any other word is a part of a path, and options go to
// the test runner. `npm run test:only -- …` does the same without types and lint.
import { spawn } from 'node:child_process';
import { globSync } from 'node:fs';

const NO_CHECKS = '--no-checks';
const args = process.argv.slice(2);

if (!args.includes(NO_CHECKS)) {
  const results = await Promise.all([
    check('types', 'tsc', ['--noEmit']),
    check('lint', 'biome', ['ci']),
    check('imports', 'node', ['scripts/check-rules.ts']),
  ]);
  if (results.includes(false)) process.exit(1);
}
const filters = args.filter((arg) => arg !== NO_CHECKS).map(asFilter);
process.exit(await run('vitest', ['run', ...filters], 'inherit').then(({ code }) => code));

/** The name of an area means its folders alone: `ask` is not every path with "task" in it. */
function asFilter(word: string, index: number, words: readonly string[]): string {
  const isName = /^\w[\w-]*$/.test(word) && !/^-[^=]*$/.test(words[index - 1] ?? '');
  return isName && globSync(`{apps,shared,services,tests}/**/${word}/`).length > 0 ? `/${word}/` : word;
}

async function check(name: string, program: string, args: string[]): Promise<boolean> {
  const { code, output } = await run(program, args, 'pipe');
  console.log(code === 0 ? `✓ ${name}` : `✗ ${name}\n${output}`);
  return code === 0;
}

function run(program: string, args: string[], stdio: 'inherit' | 'pipe') {
  return new Promise<{ code: number; output: string }>((resolve) => {
    const child = spawn(program, args, {
      stdio: ['ignore', stdio, stdio],
      shell: process.platform === 'win32',
    });
    let output = '';
    child.stdout?.on('data', (text) => {
      output += text;
    });
    child.stderr?.on('data', (text) => {
      output += text;
    });
    child.on('error', (error) => resolve({ code: 1, output: error.message }));
    child.on('close', (code) => resolve({ code: code ?? 1, output }));
  });
}
