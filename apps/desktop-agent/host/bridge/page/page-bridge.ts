import { BRAND_NAME } from '#shared/brand-config.ts';
import { API_PROGRESS_EVENT, BRIDGE_EVENT_CHANNEL_NAMES } from '#shared/bridge/host-events.ts';
import { HOST_METHODS, type HostMethodRow } from '#shared/bridge/host-methods.ts';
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
  const rows = Object.entries<HostMethodRow>(HOST_METHODS);
  const tables: HostApiTables = {
    platform,
    methods: Object.fromEntries(rows.filter(([, { channel }]) => isAnswered(channel))),
    events: Object.values(BRIDGE_EVENT_CHANNEL_NAMES),
  };
  return {
    world: 'page',
    frames: 'main',
    channels: [
      BRIDGE_CALL_CHANNEL,
      BRIDGE_EVENT_CHANNEL,
      ...Object.values(STARTUP_CHANNELS),
      ...rows.filter(([, { synchronous }]) => synchronous).map(([, { channel }]) => channel),
    ],
    source: `(connection) => {
      const events = (${createBridgeEvents})(connection, ${JSON.stringify(BRIDGE_EVENT_CHANNEL)});
      const calls = (${createBridgeCalls})(connection, events, ${serializeBridgeBody}, ${JSON.stringify(protocol)});
      const hostApi = (${createHostApi})(connection, calls, events, ${JSON.stringify(tables)});
      (${publishPageObjects})(connection, calls, hostApi, ${JSON.stringify(STARTUP_CHANNELS)});
    }`,
  };
}
