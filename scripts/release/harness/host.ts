import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

import type { Inspector } from './inspector.ts';
import type { InstalledBuild } from './system.ts';
import { wait } from './wait.ts';

/** What the running host has loaded. Only its types are used here: the driver is a process of its own. */
export type HostModule = typeof import('../../../apps/desktop-agent/host/main.ts');

/** The host of a running build, as a driver reaches it from outside. */
export interface RunningHost {
  /** Calls a function in there. It sees the host and its argument, both as JSON, and nothing of the driver. */
  run<Result, Argument = undefined>(
    operation: (host: HostModule, argument: Argument) => Result,
    ...argument: undefined extends Argument ? [] : [Argument]
  ): Promise<Awaited<Result>>;
}

export interface HostIdentity {
  readonly packaged: boolean;
  readonly version: string;
  readonly arch: string;
  /** Where this person's applications keep their data, and this one's own folder in there. */
  readonly appData: string;
  readonly userData: string;
  /** Of the browser engine and the script runtime that it runs on. */
  readonly engine: string;
  readonly node: string;
}

const HOST_MODULE = 'dist/node/apps.desktop-agent.host.main.js';

/** Connects when the host has loaded its main module by itself: nothing of it may run out of turn. */
export async function runningHost(
  inspector: Inspector,
  build: InstalledBuild,
  timeoutMs: number,
): Promise<RunningHost> {
  const address = pathToFileURL(join(build.applicationFolder, HOST_MODULE)).href;
  let isLoaded = false;
  inspector.onEvent(({ method, params }) => {
    if (method === 'Debugger.scriptParsed' && params.url === address) isLoaded = true;
  });
  // Turned on anew, it also tells of the scripts that are there already.
  await inspector.command('Debugger.disable');
  await inspector.command('Debugger.enable');
  const check = () => {
    if (!isLoaded) throw new Error('it does not load its main module');
  };
  await wait(check, 'Host', timeoutMs);
  await inspector.command('Debugger.disable');

  async function run(operation: (host: HostModule, argument: never) => unknown, argument?: unknown) {
    return inspector.eval(`(async () => {
      // This may have come in the middle of anything; from here on it is the host's turn for it.
      await new Promise((resolve) => setImmediate(resolve));
      // An inspected expression cannot import by itself; a script of the main context can.
      const { constants, runInThisContext } = process.getBuiltinModule('node:vm');
      const importModuleDynamically = constants.USE_MAIN_CONTEXT_DEFAULT_LOADER;
      const load = runInThisContext('(address) => import(address)', { importModuleDynamically });
      return (${operation})(await load(${JSON.stringify(address)}), ${JSON.stringify(argument)});
    })()`);
  }

  return Object.freeze({ run: run as RunningHost['run'] });
}

/** Settles when the application has started. Fails while it has not, so that whoever waits can give up. */
export function untilReady(host: RunningHost): Promise<void> {
  return host.run(async ({ started }) => {
    const late = new Promise((_, reject) =>
      setTimeout(() => reject(new Error('the application is still starting')), 1_000),
    );
    await Promise.race([started, late]);
  });
}

export function readIdentity(host: RunningHost): Promise<HostIdentity> {
  return host.run(({ host: { installation, settings }, shell }) => {
    const { dirname } = process.getBuiltinModule('node:path');
    return {
      packaged: installation.packaged,
      version: installation.version,
      arch: process.arch,
      appData: dirname(settings.userDataFolder),
      userData: settings.userDataFolder,
      engine: shell.application.engine?.version ?? '',
      node: process.versions.node,
    };
  });
}

/** The addresses of all pages, whichever window they are in. The UI lists only those of its own. */
export function readAddresses(host: RunningHost): Promise<readonly string[]> {
  return host.run(({ shell }) => shell.views.all.map(({ state }) => state.url));
}

/** On the host's next turn, so that the answer to this comes first. */
export function askToQuit(host: RunningHost): Promise<void> {
  return host.run(({ shell }) => {
    setTimeout(() => void shell.application.quit());
  });
}
