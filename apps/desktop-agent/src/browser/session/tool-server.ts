import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { BrowserContext } from 'playwright-core';
import { tools } from 'playwright-core/lib/coreBundle';
import { Client, type Transport } from 'playwright-core/lib/utilsBundle';
import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { createToolGate, type SessionKind, type ToolGate } from './tool-gate.ts';

/** The library's tool server with a client of ours, both inside this process. */
export interface ToolServer {
  readonly gate: ToolGate;
  run(name: string, args: ToolArguments, signal: AbortSignal): Promise<{ text: string; failed: boolean }>;
  /** Takes a second at most. */
  close(): Promise<void>;
}

const CALL_TIMEOUT_MS = 30_000;
const NAVIGATION_TIMEOUT_MS = 20_000;
export const SETTLE_MS: Record<SessionKind, number> = { task: 500, canvas: 50 };

/** What lets tools through, for each kind of session. Every server lists the same ones. */
const gates: Partial<Record<SessionKind, ToolGate>> = {};

export async function startToolServer(
  context: BrowserContext,
  kind: SessionKind,
  actionTimeoutMs: number,
): Promise<ToolServer> {
  const outputDir = await mkdtemp(join(tmpdir(), 'orvanta-mcp-'));
  const client = new Client({ name: 'orvanta-browser-task', version: '1.0.0' });
  const settings = {
    webmcp: false,
    codegen: 'none',
    imageResponses: 'omit',
    outputDir,
    capabilities: ['vision'],
    saveSession: false,
    snapshot: { mode: 'none' },
    console: { level: 'error' },
    timeouts: {
      action: actionTimeoutMs,
      navigation: NAVIGATION_TIMEOUT_MS,
      settle: SETTLE_MS[kind],
      idle: 0,
    },
  };
  const starting = tools.createConnection(settings, async () => context);

  async function cleanUp(): Promise<void> {
    await client.close().catch(() => {});
    await starting.then((server) => server.close()).catch(() => {});
    await rm(outputDir, { recursive: true, force: true });
  }

  const close = async () => void (await readBrowserContext(cleanUp, { signal: null }));

  const run: ToolServer['run'] = async (name, args, signal) => {
    const options = { signal, timeout: CALL_TIMEOUT_MS };
    const { content, isError } = await client.callTool({ name, arguments: args }, undefined, options);
    const texts = content.filter(({ type }) => type === 'text').map(({ text }) => text);
    return { text: texts.join('\n'), failed: isError === true };
  };

  try {
    const [serverEnd, clientEnd] = createLinkedPair();
    await (await starting).connect(serverEnd);
    await client.connect(clientEnd);
    gates[kind] ??= createToolGate((await client.listTools()).tools, kind);
    return Object.freeze({ gate: gates[kind], run, close });
  } catch (error) {
    await close();
    throw error;
  }
}

/** Two transports, each of which hears what the other sends. */
function createLinkedPair(): [Transport, Transport] {
  let open = true;
  const createEnd = (other: 0 | 1): Transport => ({
    async start() {},
    async send(message) {
      if (!open) throw new Error('The page session is closed.');
      pair[other].onmessage?.(message);
    },
    async close() {
      if (!open) return;
      open = false;
      for (const end of pair) end.onclose?.();
    },
  });
  const pair: [Transport, Transport] = [createEnd(1), createEnd(0)];
  return pair;
}
