import { BRAND_NAME } from '#shared/brand-config.ts';
import { API_PROGRESS_EVENT, BRIDGE_EVENT_CHANNEL_NAMES } from '#shared/bridge/host-events.ts';
import {
  BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS,
  SYNCHRONOUS_HOST_METHODS,
} from '#shared/bridge/host-methods.ts';
import {
  BRIDGE_CALL_CHANNEL,
  BRIDGE_EVENT_CHANNEL,
  BRIDGE_PROTOCOL_VERSION,
  STARTUP_CHANNELS,
} from '#shared/bridge/protocol.ts';
import { serializeBridgeBody } from '#shared/bridge/serialize-body.in-page.ts';
import type { PageWorldScript } from '#shell/types/index.ts';
import { type CallProtocol, createBridgeCalls } from './bridge-calls.in-page.ts';
import { createBridgeEvents } from './bridge-events.in-page.ts';
import { createHostApi, type HostApiTables } from './host-api.in-page.ts';
import { publishPageObjects } from './page-objects.in-page.ts';

/**
 * What every UI page gets before its own scripts: the pages of workspace and task windows, and internal documents.
 * It publishes the page's only way to the host; whether the host listens depends on who asks.
 */
export function pageBridgeScript({
  isAnswered = (_channel: string): boolean => true,
  platform = process.platform as string,
} = {}): PageWorldScript {
  const protocol: CallProtocol = {
    version: BRIDGE_PROTOCOL_VERSION,
    channel: BRIDGE_CALL_CHANNEL,
    progressEvent: API_PROGRESS_EVENT,
    productName: BRAND_NAME,
  };
  const tables: HostApiTables = {
    platform,
    methods: Object.entries(BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS)
      .filter(([, channel]) => isAnswered(channel))
      .map(([method]) => method),
    synchronous: BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS,
    events: Object.values(BRIDGE_EVENT_CHANNEL_NAMES),
  };
  return {
    world: 'page',
    frames: 'main',
    channels: [
      BRIDGE_CALL_CHANNEL,
      BRIDGE_EVENT_CHANNEL,
      ...Object.values(STARTUP_CHANNELS),
      ...SYNCHRONOUS_HOST_METHODS.map((method) => tables.synchronous[method]),
    ],
    source: `(connection) => {
      const events = (${createBridgeEvents})(connection, ${JSON.stringify(BRIDGE_EVENT_CHANNEL)});
      const calls = (${createBridgeCalls})(connection, events, ${serializeBridgeBody}, ${JSON.stringify(protocol)});
      const hostApi = (${createHostApi})(connection, calls, events, ${JSON.stringify(tables)});
      (${publishPageObjects})(connection, calls, hostApi, ${JSON.stringify(STARTUP_CHANNELS)});
    }`,
  };
}
