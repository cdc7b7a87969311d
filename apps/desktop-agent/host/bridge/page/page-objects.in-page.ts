import type { STARTUP_CHANNELS } from '#shared/bridge/protocol.ts';
import type { PageConnection } from '#shell/types/index.ts';
import type { BridgeCalls, RouteInit } from './bridge-calls.in-page.ts';

/** Puts the host's objects where the page's scripts find them. Runs in UI pages as source text: self-contained. */
export function publishPageObjects(
  connection: PageConnection,
  calls: BridgeCalls,
  hostApi: Readonly<Record<string, unknown>>,
  startupChannels: typeof STARTUP_CHANNELS,
): void {
  const startup = Object.entries(startupChannels).map(([name, channel]) => [
    name,
    () => connection.request(channel),
  ]);
  const objects = {
    orvanBrowser: hostApi,
    OrvanStartup: Object.fromEntries(startup),
    __orvanApiBridge: {
      call: (resource: string, init?: RouteInit, onProgress?: unknown) =>
        calls.callRoute(resource, init, onProgress),
      cancel: (id: string) => calls.sendCancel(id),
    },
  };
  for (const [name, value] of Object.entries(objects)) {
    Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
  }
}
