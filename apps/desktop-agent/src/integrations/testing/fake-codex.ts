import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

import { atomicWrite } from '#common/storage/atomic-write.ts';

export const CODEX_THREAD = '0199a213-81c0-7800-8aa1-bbab2a035a53';

const PROGRAM = `
const fs = require('node:fs');
const home = process.env.CODEX_HOME;
const args = process.argv.slice(2);
const plan = () => JSON.parse(fs.readFileSync(home + '/plan.json', 'utf8'));
const say = (message) => console.log(JSON.stringify(message));
fs.appendFileSync(home + '/starts', JSON.stringify({ args, env: process.env }) + '\\n');
if (args[0] === 'login') process.exit(plan().signedIn ? 0 : 1);
if (args.includes('mcp')) say([]);
else if (args[0] === 'exec') process.stdin.resume().on('end', () => plan().events.forEach(say));
else require('node:readline').createInterface(process.stdin).on('line', (line) => {
  const { id, method } = JSON.parse(line);
  if (method === 'initialize') say({ id, result: {} });
  if (method === 'account/read') say({ id, result: { account: plan().signedIn ? {} : null, requiresOpenaiAuth: true } });
  if (method === 'account/login/start') say({ id, result: { loginId: id, authUrl: plan().authUrl + id } });
});`;

/** What Codex tells of a turn that ends with this message. */
export const codexEvents = (message: unknown) => [
  { type: 'thread.started', thread_id: CODEX_THREAD },
  { type: 'item.completed', item: { type: 'file_change', changes: [{ path: 'README.md', kind: 'update' }] } },
  { type: 'item.completed', item: { type: 'agent_message', text: JSON.stringify(message) } },
  { type: 'turn.completed', usage: {} },
];

/** A program that speaks like Codex and does what the test plans, with a folder to work in. */
export async function installFakeCodex() {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'codex-')));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const [program, repository] = [join(home, 'codex.cjs'), join(home, 'repository')];
  await writeFile(program, `#!${process.execPath}${PROGRAM}`, { mode: 0o755 });
  await mkdir(repository);
  const planned = {
    signedIn: true,
    authUrl: 'https://auth.openai.com/authorize?state=',
    events: [] as unknown[],
  };
  async function plan(change: Partial<typeof planned>): Promise<void> {
    await atomicWrite(join(home, 'plan.json'), JSON.stringify(Object.assign(planned, change)));
  }
  await plan({});

  return {
    env: { ORVAN_CODEX: program, CODEX_HOME: home },
    repository,
    plan,
    async starts(): Promise<{ args: string[]; env: Record<string, string> }[]> {
      const lines = await readFile(join(home, 'starts'), 'utf8').catch(() => '');
      return lines
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line));
    },
  };
}
