import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { bundleOf } from '#common/bundles.ts';
import { findFreePort } from '#common/network/free-port.ts';
import type { JsonRecord } from '#shared/checks.ts';
import type { HostToRuntimeMessage, RuntimeToHostMessage } from '#shared/processes/messages.ts';
import { ensureBundles } from '../../../../scripts/bundles/ensure-bundles.ts';
import { type HostedService, startHostedService } from '../../../../services/hosted/start-hosted-service.ts';

export interface TestReply {
  readonly status: number;
  readonly body: JsonRecord;
  /** What was pushed before the answer. */
  readonly progress: readonly unknown[];
}

export interface TestRuntime {
  readonly service: HostedService;
  /** The folder of the open profile. */
  readonly profileFolder: string;
  /** Everything it has printed so far. */
  readonly output: string;
  /** Asks a route as the host does. Without an answer the promise stays open. */
  call(method: 'GET' | 'POST' | 'DELETE', url: string, body?: unknown): TestCall;
  /** Ends the process as a crash does. What it wrote stays for the next one. */
  crash(): Promise<void>;
  /** Another process on the same data. */
  restart(): Promise<TestRuntime>;
}

export interface TestCall extends Promise<TestReply> {
  readonly progress: readonly unknown[];
  /** The page that asked is gone. */
  abandon(): void;
}

/** The real runtime in a process of its own, with the test as its host and a hosted service of its own. */
export async function startTestRuntime(): Promise<TestRuntime> {
  const service = await startHostedService();
  const dataFolder = await mkdtemp(join(tmpdir(), 'runtime-'));
  onTestFinished(async () => {
    await service.close();
    await rm(dataFolder, { recursive: true, force: true, maxRetries: 3 });
  });
  return startProcess(service, dataFolder);
}

async function startProcess(service: HostedService, dataFolder: string): Promise<TestRuntime> {
  await ensureBundles();
  const child = fork(bundleOf(join(import.meta.dirname, '../server.ts')), {
    env: {
      PATH: process.env.PATH,
      ORVAN_ENV: 'test',
      ORVAN_EMBEDDED: '1',
      ORVAN_PORT: String(await findFreePort()),
      ORVAN_DATA_DIR: dataFolder,
      ORVAN_AI_BROKER_URL: service.url,
      ORVAN_CONFIG_SIGNING_PUBLIC_KEY: service.signingPublicKey,
    },
    execArgv: ['--enable-source-maps'],
    serialization: 'advanced',
    silent: true,
  });
  const crash = () => kill(child);
  onTestFinished(crash);
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (text) => (output += text));
  const send = (message: HostToRuntimeMessage) => void child.send(message);

  const { promise: activated, resolve: activate, reject: fail } = Promise.withResolvers<string>();
  const calls = new Map<string, { progress: unknown[]; answer: (reply: TestReply) => void }>();
  let isReady = false;
  child.on('message', (message: RuntimeToHostMessage) => {
    if (message.type === 'orvan-profile:activate') {
      const { requestId, profileId } = message;
      send({ type: 'orvan-profile:activate-result', requestId, profileId, ok: true });
      activate(profileId);
    }
    if (message.type === 'orvan-runtime:startup-stage') isReady ||= message.stage === 'ready';
    if (message.type === 'orvan-api:progress') calls.get(message.requestId)?.progress.push(message.progress);
    if (message.type === 'orvan-api:dispatch-result') {
      const { requestId, status, body } = message;
      const call = calls.get(requestId);
      call?.answer({ status, body: body as JsonRecord, progress: call.progress });
    }
  });
  // Without this a process that ends at its start would be waited for in vain.
  child.on('exit', (code) => fail(new Error(`The runtime ended with ${code}: ${output}`)));
  const profileId = await activated;
  // A busy machine may have answered the runtime too late, which then waits until its host has it try again.
  const tries = setInterval(() => child.connected && send({ type: 'orvan-runtime:retry' }), 1000);
  await vi
    .waitFor(
      () => {
        if (!isReady) throw new Error(`The runtime did not start: ${output}`);
      },
      { interval: 5 },
    )
    .finally(() => clearInterval(tries));

  function call(method: string, url: string, body?: unknown): TestCall {
    const requestId = `test:${calls.size}`;
    const progress: unknown[] = [];
    const { promise, resolve: answer } = Promise.withResolvers<TestReply>();
    calls.set(requestId, { progress, answer });
    send({ type: 'orvan-api:dispatch', requestId, method, url, headers: {}, body });
    return Object.assign(promise, {
      progress,
      abandon: () => send({ type: 'orvan-api:cancel', requestId }),
    });
  }

  return Object.freeze({
    service,
    profileFolder: join(dataFolder, 'profiles', profileId),
    get output() {
      return output;
    },
    call,
    crash,
    async restart() {
      await crash();
      return startProcess(service, dataFolder);
    },
  } satisfies TestRuntime);
}

async function kill(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill('SIGKILL');
  await once(child, 'exit');
}
