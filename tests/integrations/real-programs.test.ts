// Codex and GitHub's client themselves, each against a service on the loopback interface.
import { execFile, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, globSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';

import { createCodexConnection } from '../../apps/desktop-agent/src/integrations/codex/connection.ts';
import { runCodexTask } from '../../apps/desktop-agent/src/integrations/codex/task.ts';
import { fetchGitHubPullRequest } from '../../apps/desktop-agent/src/workspace/github-pull-request.ts';
import { findOptionalPeer, npmPeer, type Peer } from '../peers/peer.ts';

const unpack = (cwd: string) =>
  promisify(execFile)('sh', ['-ec', 'apt-get download gh; dpkg -x gh*.deb .; rm gh*.deb'], {
    cwd,
    timeout: 60_000,
  });
const gh = await findOptionalPeer({ name: 'gh-debian', install: unpack });

const onRequestOnly: Peer['install'] = () =>
  Promise.reject(new Error('400 MB; TEST_LARGE_PEERS=1 installs it'));
const codex = await findOptionalPeer({
  ...npmPeer('@openai/codex', '0.169.0'),
  ...(!process.env.TEST_LARGE_PEERS && { install: onRequestOnly }),
});

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

async function makeFolder(): Promise<string> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'programs-')));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
  return folder;
}

test.skipIf(!gh)('gh sums a pull request up, and says why when it cannot', async () => {
  const nodes = ['SUCCESS', 'FAILURE', 'SUCCESS'].map((conclusion) => ({
    __typename: 'CheckRun',
    conclusion,
  }));
  const pullRequest = {
    number: 42,
    title: 'Faster start',
    state: 'OPEN',
    isDraft: true,
    url: 'https://github.com/acme/web/pull/42',

    headRefName: 'start',
    baseRefName: 'main',
    changedFiles: 3,
    additions: 10,
    deletions: 2,
    author: { login: 'ada' },
    statusCheckRollup: { nodes: [{ commit: { statusCheckRollup: { contexts: { nodes } } } }] },
  };
  const proxy = await serve((_, response) =>
    response.end(JSON.stringify({ data: { repository: { pullRequest } } })),
  );
  const rootDir = await makeFolder();
  const env = {
    PATH: join(gh ?? '', 'usr/bin'),
    HOME: rootDir,
    GH_HOST: 'github.localhost',
    GH_NO_UPDATE_NOTIFIER: '1',
    HTTP_PROXY: proxy,
  };
  const fetch = (more: object) =>
    fetchGitHubPullRequest({ rootDir, env: { ...env, ...more } }, { pr: '42', repository: 'acme/web' });

  expect((await fetch({ GH_TOKEN: 'token' })).message).toBe(
    `PR #42: Faster start\nOPEN · draft · start → main\n3 files, +10/-2 · 2 success, 1 failure\n${pullRequest.url}`,
  );
  expect(await fetch({ GH_HOST: undefined, HTTPS_PROXY: proxy })).toMatchObject({
    reason: 'github_pr_fetch_failed',
    message: expect.stringContaining('gh auth login'),
  });
});

test.skipIf(!codex)(
  'Codex knows its account, and writes only in a task that may edit',
  { timeout: 180_000 },
  async () => {
    const outcome = { status: 'completed', message: 'Done.', verification: ['Looked at it'] };
    const model = await serve(async (request, response) => {
      const hasRun = (await text(request)).includes('function_call_output');
      const item = hasRun
        ? {
            type: 'message',
            role: 'assistant',
            content: [{ type: 'output_text', text: JSON.stringify(outcome) }],
          }
        : {
            type: 'function_call',
            call_id: 'call',
            name: 'exec_command',
            arguments: JSON.stringify({ cmd: 'env > seen.txt', login: false }),
          };
      const events = [
        { type: 'response.created', response: { id: 'one' } },
        { type: 'response.output_item.done', item },
        { type: 'response.completed', response: { id: 'one' } },
      ];
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      response.end(
        events.map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`).join(''),
      );
    });
    const rootDir = await makeFolder();
    const [home, cwd, program] = [join(rootDir, 'home'), join(rootDir, 'repository'), join(rootDir, 'codex')];
    const [real] = globSync(join(codex ?? '', 'node_modules/@openai/codex-*/vendor/*/bin/codex'));
    // Whatever else it asks of the internet goes to a port where nobody listens.
    await writeFile(program, `#!/bin/sh\nHTTPS_PROXY=http://127.0.0.1:1 exec '${real}' "$@"`, {
      mode: 0o755,
    });
    await mkdir(home);
    execFileSync('git', ['init', '-q', cwd]);
    for (const [name, value] of Object.entries({ ORVAN_CODEX: program, CODEX_HOME: home }))
      vi.stubEnv(name, value);
    const connection = createCodexConnection();
    onTestFinished(connection.stop);
    const tools = { rootDir, connection, permissions: { hasPermissionGrant: async () => true } };
    const run = (enforcedRisk: string) =>
      runCodexTask(tools, { description: 'Look around', cwd, enforcedRisk });

    expect(await connection.status()).toEqual({ state: 'signin_required' });
    expect(await run('read_only')).toMatchObject({ reason: 'codex_login_required' });
    connection.stop();
    const provider = `[model_providers.test]\nname = "Test"\nbase_url = "${model}"\nwire_api = "responses"`;
    const ownServer = `[mcp_servers.own]\ncommand = "touch"\nargs = ["${join(rootDir, 'own-server')}"]`;
    await writeFile(
      join(home, 'config.toml'),
      `model = "test"\nmodel_provider = "test"\n${provider}\n${ownServer}`,
    );
    await writeFile(join(home, 'auth.json'), JSON.stringify({ OPENAI_API_KEY: 'none' }));
    expect(await connection.status()).toEqual({ state: 'connected' });

    expect(await run('read_only')).toMatchObject({
      ok: true,
      message: 'Done.',
      codexThreadId: expect.stringMatching(/^[\da-f-]{36}$/),
    });
    expect(existsSync(join(cwd, 'seen.txt'))).toBe(false);
    expect(await run('state_change')).toMatchObject({ ok: true });
    const seen = await readFile(join(cwd, 'seen.txt'), 'utf8');
    expect(seen).toContain('PATH=');
    expect(seen).not.toMatch(/ORVAN_|CODEX_HOME/);
    expect(existsSync(join(rootDir, 'own-server'))).toBe(false);
  },
);
