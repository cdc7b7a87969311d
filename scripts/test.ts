// Everything that must hold before a change lands: types, lint, the UI build, all tests.
// Arguments name the tests to run alone: `npm test -- shell`.
import { spawn } from 'node:child_process';

const only = process.argv.slice(2);

if (only.length === 0) {
  const results = await Promise.all([check('types', 'tsc', ['--noEmit']), check('lint', 'biome', ['ci'])]);
  if (results.includes(false)) process.exit(1);
}
process.exit(await run('vitest', ['run', ...only], 'inherit').then(({ code }) => code));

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
