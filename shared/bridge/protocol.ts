import { isBoundedValue, isPlainRecord } from './bounded-value.ts';

/**
 * What UI pages and the host agree on: one request channel, one push channel, and the records on them.
 * The version changes only when old peers could no longer read the envelope; new methods and events
 * show in the handshake instead.
 */
export const BRIDGE_PROTOCOL_VERSION = 1;

/** The page sends `BridgeEnvelope`s here and gets a `BridgeReply` for each. */
export const BRIDGE_CALL_CHANNEL = 'orvan-bridge:call';
/** The host pushes `BridgeEventMessage`s here. */
export const BRIDGE_EVENT_CHANNEL = 'orvan-bridge:event';

/** How a window's page follows the start of the runtime; direct requests outside the envelope. */
export const STARTUP_CHANNELS = Object.freeze({
  status: 'orvan-runtime:status',
  /** Answered when the page may open the application. */
  opening: 'orvan-runtime:opening',
  retry: 'orvan-runtime:retry',
  initialized: 'orvan-runtime:renderer-initialized',
  navigationReady: 'orvan-runtime:navigation-ready',
} as const);

export const BRIDGE_NAMESPACE = Object.freeze({ ORVAN_BROWSER: 'orvanBrowser', API: 'api' } as const);
export type BridgeNamespace = (typeof BRIDGE_NAMESPACE)[keyof typeof BRIDGE_NAMESPACE];

export const BRIDGE_ERROR_CODE = Object.freeze({
  UNSUPPORTED_VERSION: 'unsupported_version',
  UNSUPPORTED_NAMESPACE: 'unsupported_namespace',
  UNSUPPORTED_METHOD: 'unsupported_method',
  UNAUTHORIZED: 'unauthorized_bridge_sender',
  INVALID_PAYLOAD: 'invalid_bridge_payload',
  INTERNAL_ERROR: 'bridge_internal_error',
} as const);
export type BridgeErrorCode = (typeof BRIDGE_ERROR_CODE)[keyof typeof BRIDGE_ERROR_CODE];

/**
 * A JSON body with 12 MiB of files in base64 fits in one text; anything larger travels as bytes.
 * A list that can grow longer than this goes in batches. A task that is saved with its steps and what was approved
 * nests some fifteen levels; the depth only keeps whoever walks the value from running out of stack.
 */
const BRIDGE_LIMITS = Object.freeze({
  maximumArrayLength: 10_000,
  maximumDepth: 64,
  maximumObjectKeys: 120,
  maximumStringLength: 18 * 1024 * 1024,
  maximumBinaryLength: 20 * 1024 * 1024,
});
const MAXIMUM_ID_LENGTH = 200;

/** Everything that may stand inside a request. Numbers are finite; bytes travel as bytes, never as base64. */
export type BridgeValue =
  | null
  | undefined
  | boolean
  | number
  | string
  | Uint8Array
  | readonly BridgeValue[]
  | { readonly [key: string]: BridgeValue };

interface EnvelopeHead {
  /** Chosen by the page, unique among its own calls; the host tells pages apart itself. */
  readonly id: string;
  readonly version: number;
}

export interface BridgeCall extends EnvelopeHead {
  readonly kind: 'call';
  readonly namespace: BridgeNamespace;
  /** A host method, or for "api" the verb, one space and the route path with its query: "GET /api/agents". */
  readonly method: string;
  /** The host method's arguments, or for "api" one `BridgeApiArgument`. */
  readonly args?: readonly BridgeValue[];
}

export interface BridgeCancel extends EnvelopeHead {
  readonly kind: 'cancel';
}

export interface BridgeHandshake extends EnvelopeHead {
  readonly kind: 'handshake';
}

export type BridgeEnvelope = BridgeCall | BridgeCancel | BridgeHandshake;

/** The one argument of an "api" call. Header names are lower-case; a body that was not JSON stays text. */
export type BridgeApiArgument = {
  readonly headers: { readonly [name: string]: string };
  readonly body?: BridgeValue;
};

export interface BridgeSuccess<Result = unknown> {
  readonly id: string;
  readonly ok: true;
  readonly result: Result;
}

export interface BridgeFailure {
  readonly id: string;
  readonly ok: false;
  readonly code: BridgeErrorCode;
  readonly error: string;
}

export type BridgeReply<Result = unknown> = BridgeSuccess<Result> | BridgeFailure;

export interface BridgeHandshakeResult {
  readonly version: number;
  /** "api.call", then "orvanBrowser.<method>", then "orvanBrowser.on:<event>". */
  readonly methods: readonly string[];
}

export interface BridgeEventMessage<Payload = unknown> {
  readonly kind: 'event';
  readonly event: string;
  readonly payload: Payload;
}

/** Payload of the "apiProgress" push: the envelope id of the call and one progress record of its route. */
export interface ApiProgressPayload {
  readonly id: string;
  readonly progress: unknown;
}

export function okResult<Result>(id: string, result: Result): BridgeSuccess<Result> {
  return { id, ok: true, result };
}

export function errorResult(id: string, code: BridgeErrorCode, message?: string): BridgeFailure {
  return { id, ok: false, code, error: message || code };
}

export function eventMessage<Payload>(event: string, payload: Payload): BridgeEventMessage<Payload> {
  return { kind: 'event', event, payload };
}

/** Judges the shape alone: who may send it is the host's business, and so is a version it doesn't speak. */
export function isValidEnvelope(envelope: unknown): envelope is BridgeEnvelope {
  if (!isPlainRecord(envelope)) return false;
  const { id, version, kind } = envelope;
  if (typeof id !== 'string' || id.length === 0 || id.length > MAXIMUM_ID_LENGTH) return false;
  if (!Number.isInteger(version)) return false;
  return kind === 'cancel' || kind === 'handshake' || (kind === 'call' && isValidCall(envelope));
}

function isValidCall({ namespace, method, args }: Record<string, unknown>): boolean {
  if (namespace !== BRIDGE_NAMESPACE.ORVAN_BROWSER && namespace !== BRIDGE_NAMESPACE.API) return false;
  if (typeof method !== 'string' || method === '') return false;
  if (args === undefined) return true;
  if (!Array.isArray(args)) return false;
  return args.every(namespace === BRIDGE_NAMESPACE.API ? isBoundedApiArgument : isBoundedArgument);
}

function isBoundedArgument(value: unknown): boolean {
  return boundedBridgeValue(value, 0);
}

/**
 * Whether an API call's argument is within the limits. A request body has the full depth to itself: the
 * records the transport wraps around it cost it nothing.
 */
function isBoundedApiArgument(value: unknown): boolean {
  if (!isPlainRecord(value)) return isBoundedArgument(value);
  const { body, ...rest } = value;
  return boundedBridgeValue(body, 0) && boundedBridgeValue(rest, 0);
}

/** True when `value` is a `BridgeValue` of a size the host is ready to take. */
export function boundedBridgeValue(value: unknown, depth: number): value is BridgeValue {
  return isBoundedValue(value, BRIDGE_LIMITS, depth);
}
