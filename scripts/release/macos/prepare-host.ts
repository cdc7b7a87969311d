import { setTimeout as sleep } from 'node:timers/promises';

import type { Inspector } from '../harness/inspector.ts';

export interface Preparation {
  /** Everything that the application keeps must lie in here. */
  readonly home: string;
  readonly applicationFolder: string;
  /** Sends the update client to another feed than the release's own. */
  readonly feed?: { readonly released: string; readonly candidate: string };
}

/** Settles when a host that was launched `paused` stands before its first line. */
export async function untilPaused(inspector: Inspector, timeoutMs: number): Promise<void> {
  const paused = Promise.withResolvers<'paused'>();
  inspector.onEvent(({ method, params }) => {
    if (method !== 'Debugger.paused') return;
    if (params.reason === 'Break on start') paused.resolve('paused');
    else inspector.command('Debugger.resume').catch(paused.reject);
  });
  await inspector.command('Runtime.enable');
  await inspector.command('Debugger.enable');
  await inspector.command('Runtime.runIfWaitingForDebugger');
  const end = await Promise.race([paused.promise, sleep(timeoutMs, 'late', { ref: false })]);
  if (end === 'late') throw new Error('Main breakpoint unavailable');
}

/** Prepares a paused host before any code of its own runs, and lets it go on. Gives what the build says of itself. */
export async function prepareHost(
  inspector: Inspector,
  preparation: Preparation,
): Promise<{ readonly packaged?: boolean; readonly version: string }> {
  const build = await inspector.eval(`(${prepare})(${JSON.stringify(preparation)})`);
  await inspector.command('Debugger.resume');
  return build as { packaged?: boolean; version: string };
}

/** Runs in the host, where nothing can be waited for now. */
function prepare({ home, applicationFolder, feed }: Preparation) {
  const { readFileSync } = process.getBuiltinModule('node:fs');
  const { homedir } = process.getBuiltinModule('node:os');

  const folders = [homedir(), process.env.XDG_CONFIG_HOME || homedir()];
  if (!folders.every((folder) => `${folder}/`.startsWith(`${home}/`)))
    throw new Error('Native home isolation failed');

  if (feed) {
    const { fetch } = globalThis;
    globalThis.fetch = (resource, init) => {
      const address = String(resource);
      const isFeed = address.startsWith(feed.released);
      return fetch(isFeed ? feed.candidate + address.slice(feed.released.length) : resource, init);
    };
  }

  // The engine gets none of the application's switches, and would ask the person's keychain.
  const children = process.getBuiltinModule('node:child_process');
  const spawn = children.spawn as (program: string, args?: readonly string[], ...rest: unknown[]) => unknown;
  const spawnWithMock: typeof spawn = (program, args = [], ...rest) =>
    spawn(
      program,
      args.includes('--remote-debugging-pipe') ? [...args, '--use-mock-keychain'] : args,
      ...rest,
    );
  Object.assign(children, { spawn: spawnWithMock });
  process.getBuiltinModule('node:module').syncBuiltinESMExports();

  // The host's children would open the same port.
  process.execArgv = process.execArgv.filter((option) => !option.startsWith('--inspect'));

  const { packaged, version } = JSON.parse(readFileSync(`${applicationFolder}/package.json`, 'utf8'));
  return { packaged, version };
}
