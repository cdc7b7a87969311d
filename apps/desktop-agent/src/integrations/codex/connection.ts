// The connection to Codex's app server, which knows whether the user is signed in and can sign them in.
// The credentials stay with Codex.
import { type ChildProcess, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';

import { scheduleQuietly } from '#common/schedule.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { CodexStatus } from '#shared/integrations/codex.ts';
import { parseJson } from '#shared/parse-json.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { codexEnvironment, codexExecutable } from './program.ts';

export interface CodexConnection {
  status(): Promise<CodexStatus>;
  /** Begins a sign-in, unless there is an account or one waits already. */
  connect(): Promise<CodexStatus>;
  stop(): void;
}

const APP_SERVER = ['-c', 'mcp_servers={}', '-c', 'hooks={}', 'app-server', '--listen', 'stdio://'];
const SIGN_IN_HOSTS = ['auth.openai.com', 'auth0.openai.com', 'chatgpt.com'];
const REPLY_TIMEOUT_MS = 30_000;
const LONGEST_LINE = 262_144;

export function createCodexConnection(): CodexConnection {
  let child: ChildProcess | null = null;
  let started: Promise<void> | null = null;
  let waitingLogin: { readonly id: unknown; readonly url: string } | null = null;
  let lastId = 0;
  const pending = new Map<unknown, PromiseWithResolvers<JsonRecord>>();

  async function start(): Promise<void> {
    const own = spawn(codexExecutable(), APP_SERVER, {
      env: codexEnvironment(),
      stdio: ['pipe', 'pipe', 'ignore'],
      windowsHide: true,
    });
    child = own;
    const ended = () => child === own && stop();
    own.on('error', ended).on('exit', ended).stdin.on('error', ended);
    createInterface(own.stdout).on('line', (line) => {
      if (child === own && line.length <= LONGEST_LINE) hear(membersOf(parseJson(line)));
    });
    try {
      await request('initialize', {
        clientInfo: { name: 'orvanta', title: BRAND_NAME, version: '1.0.0' },
        capabilities: {},
      });
      write({ method: 'initialized' });
    } catch (error) {
      ended();
      throw error;
    }
  }

  function hear({ id, method, params, result, error }: JsonRecord): void {
    const asked = method === undefined && pending.get(id);
    if (asked && error) asked.reject(new Error('Codex could not complete the connection request.'));
    else if (asked) asked.resolve(membersOf(result));
    else if (method === 'account/login/completed' && membersOf(params).loginId === waitingLogin?.id)
      waitingLogin = null;
  }

  const write = (message: JsonRecord) => child?.stdin?.write(`${JSON.stringify(message)}\n`);

  function request(method: string, params: JsonRecord): Promise<JsonRecord> {
    if (!child) return Promise.reject(new Error('Codex connection closed.'));
    const id = ++lastId;
    const reply = Promise.withResolvers<JsonRecord>();
    const giveUp = () => reply.reject(new Error('Codex connection is not responding. Retry the connection.'));
    const disarm = scheduleQuietly(giveUp, REPLY_TIMEOUT_MS);
    pending.set(id, reply);
    write({ id, method, params });
    return reply.promise.finally(() => {
      disarm();
      pending.delete(id);
    });
  }

  async function status(): Promise<CodexStatus> {
    // Without a child the last start has failed: Codex may have been installed since.
    if (!child) started = start();
    await started;
    const { account, requiresOpenaiAuth } = await request('account/read', { refreshToken: false });
    if (account || requiresOpenaiAuth === false) return { state: 'connected' };
    return waitingLogin
      ? { state: 'waiting', authorizationUrl: waitingLogin.url }
      : { state: 'signin_required' };
  }

  async function connect(): Promise<CodexStatus> {
    const known = await status();
    if (known.state !== 'signin_required') return known;
    const login = { type: 'chatgpt', useHostedLoginSuccessPage: true, appBrand: 'codex' };
    const { loginId, authUrl } = await request('account/login/start', login);
    const url = parseSecureUrl(authUrl);
    if (!url || !SIGN_IN_HOSTS.includes(url.host))
      throw new Error('Codex returned an invalid sign-in destination.');
    waitingLogin = { id: loginId, url: url.href };
    return { state: 'waiting', authorizationUrl: url.href };
  }

  function stop(): void {
    child?.kill();
    child = null;
    waitingLogin = null;
    for (const { reject } of pending.values()) reject(new Error('Codex connection closed.'));
  }

  return Object.freeze({ status, connect: createSingleFlight(connect), stop });
}
