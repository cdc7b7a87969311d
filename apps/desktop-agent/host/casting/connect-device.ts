// Lets a receiver play a recording: it fetches it from a server that exists for this connection alone.
import { errorCode } from '#shared/coded-error.ts';
import { hostLog } from '../app/host-log.ts';
import type { CastOutput, CastTarget } from './cast-controller.ts';
import { createCastDeviceClient } from './receivers/cast-device.ts';
import type { CastDiscovery } from './receivers/cast-discovery.ts';
import { pickLocalAddress } from './receivers/local-address.ts';
import { createCastStreamServer, type StreamDiagnostics } from './receivers/stream-server.ts';

/** The player that every receiver has built in. */
const DEFAULT_MEDIA_RECEIVER_APP_ID = 'CC1AD845';

export interface ConnectionParts {
  readonly discovery: Pick<CastDiscovery, 'getDevices'>;
  readonly createStreamServer?: typeof createCastStreamServer;
  readonly createDeviceClient?: typeof createCastDeviceClient;
  readonly localAddressFor?: (host: string) => string | null;
}

export function createDeviceConnector(parts: ConnectionParts) {
  const { createStreamServer = createCastStreamServer, createDeviceClient = createCastDeviceClient } = parts;
  const { localAddressFor = pickLocalAddress } = parts;

  return async ({ device, recording, signal }: CastTarget): Promise<CastOutput> => {
    const receiver = parts.discovery.getDevices().find(({ id }) => id === device.id);
    if (!receiver) throw new Error('That device is no longer available.');
    const address = localAddressFor(receiver.host);
    if (!address) throw new Error('This computer is not connected to the same network as the device.');

    const server = createStreamServer({
      bindAddress: address,
      advertiseAddress: address,
      allowedAddresses: [receiver.host],
    });
    const client = createDeviceClient();
    let detach = () => {};
    /** May come at any moment; what has not begun by then never does. */
    function cleanUp(): void {
      signal.removeEventListener('abort', cleanUp);
      detach();
      client.stop();
      server.stop();
    }
    const throwIfStopped = () => {
      if (signal.aborted) throw new Error('The cast was stopped.');
    };

    signal.addEventListener('abort', cleanUp);
    try {
      throwIfStopped();
      const stream = await server.start();
      throwIfStopped();
      detach = recording.onChunk(server.push);
      const { host, port } = receiver;
      await client.play({ host, port, appId: DEFAULT_MEDIA_RECEIVER_APP_ID, ...stream });
      throwIfStopped();
    } catch (error) {
      const isLate = errorCode(error) === 'CAST_LOAD_TIMEOUT';
      const seen = server.getDiagnostics();
      cleanUp();
      if (!isLate) throw error;
      hostLog.warn(`Casting: the device did not confirm loading. ${JSON.stringify(seen)}`);
      throw new Error(explainTimeout(seen), { cause: error });
    }
    return { stop: cleanUp, onEnded: client.onEnded };
  };
}

export function explainTimeout(seen: StreamDiagnostics): string {
  if (seen.capturedBytes === 0)
    return 'No video was captured. Stop casting, choose the tab or screen again, and retry.';
  if (seen.deniedRequests > 0 && seen.streamRequests === 0)
    return 'The stream request came from an unexpected device address. Refresh the device list and try again.';
  if (seen.streamRequests === 0)
    return 'The TV started its player but never requested the video. Check local-network and firewall access for Orvanta, then retry.';
  if (seen.replayExpired && seen.sentBytes === 0)
    return 'The TV requested the video after its startup buffer expired. Try casting again.';
  return 'Video was sent to the TV, but its player did not confirm playback. Try casting again.';
}
