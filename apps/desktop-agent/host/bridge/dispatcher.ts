import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import { BRIDGE_EVENT_CHANNEL_NAMES } from '#shared/bridge/host-events.ts';
import { HOST_METHODS, type HostMethodRow } from '#shared/bridge/host-methods.ts';
import {
  BRIDGE_ERROR_CODE,
  BRIDGE_NAMESPACE,
  BRIDGE_PROTOCOL_VERSION,
  type BridgeCall,
  type BridgeHandshakeResult,
  type BridgeReply,
  errorResult,
  isValidEnvelope,
  okResult,
} from '#shared/bridge/protocol.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { Sender } from '#shell/types/index.ts';
import type { ApiCalls } from './api-calls.ts';
import type { BridgeHandlerRegistry, SenderHandler } from './handler-registry.ts';
import { type BridgeSurfaces, inWindowOf } from './surfaces.ts';

const METHODS: ReadonlyMap<string, HostMethodRow> = new Map(Object.entries(HOST_METHODS));

/** Answers one request of a page whose right to ask has been checked. Never fails. */
export type BridgeDispatcher = (sender: Sender, envelope: unknown) => BridgeReply | Promise<BridgeReply>;

export function createBridgeDispatcher(options: {
  readonly surfaces: BridgeSurfaces;
  readonly handlers: BridgeHandlerRegistry;
  readonly apiCalls: ApiCalls;
}): BridgeDispatcher {
  const { surfaces, handlers, apiCalls } = options;

  function dispatch(sender: Sender, envelope: unknown): BridgeReply | Promise<BridgeReply> {
    if (!isValidEnvelope(envelope)) return errorResult(idOf(envelope), BRIDGE_ERROR_CODE.INVALID_PAYLOAD);
    const { id, version, kind } = envelope;
    if (version !== BRIDGE_PROTOCOL_VERSION) return errorResult(id, BRIDGE_ERROR_CODE.UNSUPPORTED_VERSION);
    if (kind === 'handshake') return okResult(id, bridgeHandshakeResult(isInternalDocument(sender)));
    if (kind === 'cancel') {
      apiCalls.cancelBridgeApiCall(sender.view, id);
      return okResult(id, null);
    }
    if (envelope.namespace === BRIDGE_NAMESPACE.API) {
      return apiCalls.forwardBridgeApiCall(envelope, sender.view);
    }
    return callHost(sender, envelope);
  }

  async function callHost(sender: Sender, { id, method, args = [] }: BridgeCall): Promise<BridgeReply> {
    const handler = handlerOf(sender, method);
    if (!handler) return errorResult(id, BRIDGE_ERROR_CODE.UNSUPPORTED_METHOD);
    try {
      return okResult(id, await inWindowOf(surfaces, sender.view, () => handler(sender, ...args)));
    } catch (error) {
      const message = storageTrouble(error) || errorMessage(error) || String(error);
      return errorResult(id, BRIDGE_ERROR_CODE.INTERNAL_ERROR, message);
    }
  }

  function handlerOf(sender: Sender, method: string): SenderHandler | undefined {
    const row = METHODS.get(method);
    return row && isOpenTo(isInternalDocument(sender), row) ? handlers.get(row.channel) : undefined;
  }

  function isInternalDocument(sender: Sender): boolean {
    return surfaces.internalDocuments.includes(sender.view);
  }

  return dispatch;
}

/** What a page may ask for and hear, so that it can tell an older host from a newer one. */
export function bridgeHandshakeResult(internalDocument: boolean): BridgeHandshakeResult {
  const methods = [...METHODS].filter(([, row]) => isOpenTo(internalDocument, row));
  const events = Object.values(BRIDGE_EVENT_CHANNEL_NAMES);
  return {
    version: BRIDGE_PROTOCOL_VERSION,
    methods: [
      'api.call',
      ...methods.map(([method]) => `orvanBrowser.${method}`),
      ...events.map((event) => `orvanBrowser.on:${event}`),
    ],
  };
}

function isOpenTo(internalDocument: boolean, { internal }: HostMethodRow): boolean {
  return internal || !internalDocument;
}

/** The id of a request, as far as it has one: even a malformed one gets it back. */
function idOf(envelope: unknown): string {
  const id = isPlainRecord(envelope) ? envelope.id : undefined;
  return typeof id === 'string' && id ? id : 'unknown';
}
