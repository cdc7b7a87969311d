// Lets one receiver play one live stream, and notices when it stops.
import { connect as openTls, type TLSSocket } from 'node:tls';

import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { Off } from '#shell/types/index.ts';
import { type CastMessage, createFrameReader, encodeCastFrame, NAMESPACE } from './cast-messages.ts';

const SENDER_ID = 'sender-0';
const RECEIVER_ID = 'receiver-0';
const FLUSH_LIMIT_MS = 2_000;
/**
 * How many questions may go unanswered. A television that was unplugged closes nothing: it only says no more.
 */
const MOST_UNANSWERED = 4;
const ENDING_IDLE_REASONS = ['CANCELLED', 'INTERRUPTED', 'FINISHED', 'ERROR'];
const FAILED_LOAD_TYPES = ['LOAD_FAILED', 'LOAD_CANCELLED', 'INVALID_REQUEST', 'INVALID_PLAYER_STATE'];
const PLAYING_STATES = ['PLAYING', 'BUFFERING', 'PAUSED'];

const LOST = 'Connection to the device was lost.';
const CLOSED = 'The device closed the player.';
const CANNOT_PLAY = 'The device could not play the cast.';
const LAUNCH_TIMEOUT = {
  code: 'CAST_LAUNCH_TIMEOUT',
  message:
    'The device did not confirm that its player started. Check that the TV is awake and connected to the same network, then try again.',
} as const;
const LOAD_TIMEOUT = {
  code: 'CAST_LOAD_TIMEOUT',
  message:
    'The device started its player but did not confirm loading the cast. Check that the TV can reach this computer on the local network, then try again.',
} as const;

export interface PlayRequest {
  readonly host: string;
  readonly port: number;
  readonly appId: string;
  readonly url: string;
  readonly contentType: string;
}

export interface CastDeviceClient {
  /** Resolves when the receiver plays. Its errors are fit to show. */
  play(request: PlayRequest): Promise<void>;
  /** Stops the receiver's player and closes the connection. */
  stop(): void;
  /** Told when a cast that was playing ends by the device's doing. */
  onEnded(listener: (reason: string) => void): Off;
}

interface Options {
  readonly connect?: (host: string, port: number) => TLSSocket;
  readonly requestTimeoutMs?: number;
  readonly heartbeatMs?: number;
}

/** Nothing while the message says nothing about the request. */
type Verdict<Value> = { readonly value: Value } | { readonly failure: string } | undefined;

interface PendingRequest {
  judge(message: CastMessage): boolean;
  fail(reason: string): void;
}

interface Player {
  readonly sessionId: string;
  readonly transportId: string;
}

/**
 * Connects to a receiver, which signs its certificate itself. Discovery has just told the address of the one
 * the person chose.
 */
export function connectTls(host: string, port: number): TLSSocket {
  return openTls({ host, port, rejectUnauthorized: false });
}

export function createCastDeviceClient(options: Options = {}): CastDeviceClient {
  const { connect = connectTls, requestTimeoutMs = 10_000, heartbeatMs = 5_000 } = options;
  const pending = new Map<number, PendingRequest>();
  const endedListeners = new Set<(reason: string) => void>();
  let connection: TLSSocket | undefined;
  let heartbeat: NodeJS.Timeout | undefined;
  let unanswered = 0;
  let lastRequestId = 0;
  let player: Player | undefined;
  let playing = false;

  function send(namespace: string, payload: object, destinationId = RECEIVER_ID): void {
    connection?.write(encodeCastFrame({ sourceId: SENDER_ID, destinationId, namespace, payload }));
  }

  function request<Value>(
    namespace: string,
    payload: object,
    judge: (message: CastMessage, requestId: number) => Verdict<Value>,
    late: { readonly code: string; readonly message: string },
    destinationId?: string,
  ): Promise<Value> {
    const { promise, resolve, reject } = Promise.withResolvers<Value>();
    const requestId = ++lastRequestId;
    const settle = (finish: () => void) => {
      clearTimeout(timer);
      pending.delete(requestId);
      finish();
    };
    const timer = setTimeout(
      () => settle(() => reject(codedError(late.code, late.message))),
      requestTimeoutMs,
    );
    pending.set(requestId, {
      judge(message) {
        const verdict = judge(message, requestId);
        if (!verdict) return false;
        settle(() => ('value' in verdict ? resolve(verdict.value) : reject(new Error(verdict.failure))));
        return true;
      },
      fail: (reason) => settle(() => reject(new Error(reason))),
    });
    send(namespace, { ...payload, requestId }, destinationId);
    return promise;
  }

  async function play({ host, port, appId, url, contentType }: PlayRequest): Promise<void> {
    if (connection) throw new Error('A cast to this device is already active.');
    player = undefined;
    playing = false;
    try {
      hold(connect(host, port));
    } catch {
      throw new Error('Could not reach the device.');
    }
    try {
      send(NAMESPACE.CONNECTION, { type: 'CONNECT' });
      unanswered = 0;
      heartbeat = setInterval(beat, heartbeatMs).unref();
      const launched = await request(
        NAMESPACE.RECEIVER,
        { type: 'LAUNCH', appId },
        (message) => judgeLaunch(message, appId),
        LAUNCH_TIMEOUT,
      );
      player = launched;
      send(NAMESPACE.CONNECTION, { type: 'CONNECT' }, launched.transportId);
      const media = { contentId: url, contentType, streamType: 'LIVE' };
      await request(
        NAMESPACE.MEDIA,
        { type: 'LOAD', autoplay: true, media },
        createLoadJudge(launched.transportId, url),
        LOAD_TIMEOUT,
        launched.transportId,
      );
      playing = true;
    } catch (error) {
      stop();
      throw error;
    }
  }

  function beat(): void {
    if (++unanswered > MOST_UNANSWERED) end(LOST);
    else send(NAMESPACE.HEARTBEAT, { type: 'PING' });
  }

  /** Makes a connection the one that counts. What an earlier one still says is ignored. */
  function hold(opened: TLSSocket): void {
    const reader = createFrameReader();
    const ifHeld = (act: () => void) => () => connection === opened && act();
    connection = opened;
    opened.on('data', (chunk: Buffer) => {
      if (connection !== opened) return;
      unanswered = 0;
      try {
        for (const message of reader.push(chunk)) if (connection === opened) handle(message);
      } catch {
        end('The device sent invalid data.');
      }
    });
    opened.on(
      'error',
      ifHeld(() => end(LOST)),
    );
    opened.on(
      'close',
      ifHeld(() => end(LOST)),
    );
  }

  function handle(message: CastMessage): void {
    const { namespace, sourceId, payload } = message;
    if (!payload) return;
    const { type, requestId } = membersOf(payload);
    if (namespace === NAMESPACE.HEARTBEAT) {
      if (type === 'PING') send(NAMESPACE.HEARTBEAT, { type: 'PONG' });
      return;
    }
    const asked = requestId === 0 ? [...pending.values()] : [pending.get(Number(requestId))];
    for (const one of asked) one?.judge(message);
    if (!playing || !player) return;

    const isFromPlayer = sourceId === player.transportId || sourceId === RECEIVER_ID;
    const isClosed = namespace === NAMESPACE.CONNECTION && type === 'CLOSE' && isFromPlayer;
    const isUnlisted =
      namespace === NAMESPACE.RECEIVER &&
      type === 'RECEIVER_STATUS' &&
      !applicationsIn(payload).some(({ sessionId }) => sessionId === player?.sessionId);
    if (isClosed || isUnlisted) {
      end(CLOSED);
      return;
    }
    if (namespace !== NAMESPACE.MEDIA || type !== 'MEDIA_STATUS') return;
    const { playerState, idleReason } = membersOf(firstStatus(payload));
    const isOver = !idleReason || ENDING_IDLE_REASONS.includes(textOf(idleReason));
    if (playerState === 'IDLE' && isOver) end('The device stopped playing.');
  }

  function end(reason: string): void {
    const wasPlaying = playing;
    playing = false;
    release();
    if (!wasPlaying) return;
    for (const listener of [...endedListeners]) {
      try {
        listener(reason);
      } catch {
        // The others still want to know.
      }
    }
  }

  function release({ flush = false } = {}): void {
    const released = connection;
    clearInterval(heartbeat);
    connection = undefined;
    for (const one of [...pending.values()]) one.fail(LOST);
    if (!released || released.destroyed) return;
    if (!flush) return void released.destroy();
    const timer = setTimeout(() => released.destroy(), FLUSH_LIMIT_MS).unref();
    released.once('close', () => clearTimeout(timer));
    released.end();
  }

  function stop(): void {
    if (!connection) return;
    if (player)
      send(NAMESPACE.RECEIVER, { type: 'STOP', sessionId: player.sessionId, requestId: ++lastRequestId });
    playing = false;
    release({ flush: true });
  }

  return Object.freeze({
    play,
    stop,
    onEnded(listener) {
      endedListeners.add(listener);
      return () => void endedListeners.delete(listener);
    },
  } satisfies CastDeviceClient);
}

function judgeLaunch({ namespace, sourceId, payload }: CastMessage, appId: string): Verdict<Player> {
  if (namespace !== NAMESPACE.RECEIVER || sourceId !== RECEIVER_ID) return undefined;
  const { type } = membersOf(payload);
  if (type === 'LAUNCH_ERROR') return { failure: 'The device could not start its player.' };
  if (type !== 'RECEIVER_STATUS') return undefined;
  const launched = applicationsIn(payload).find(
    (one) => one.appId === appId && one.sessionId && one.transportId,
  );
  return launched && { value: launched };
}

/** Judges whether the receiver has loaded our stream. It also tells of media that others play on it. */
function createLoadJudge(transportId: string, url: string) {
  let mediaSessionId: unknown;

  return ({ namespace, sourceId, payload }: CastMessage, ownRequest: number): Verdict<true> => {
    if (namespace !== NAMESPACE.MEDIA || sourceId !== transportId) return undefined;
    const { type, requestId } = membersOf(payload);
    const isBroadcast = requestId === 0;
    if (isBroadcast && type !== 'MEDIA_STATUS') return undefined;
    if (FAILED_LOAD_TYPES.includes(textOf(type))) return { failure: CANNOT_PLAY };
    const status = type === 'MEDIA_STATUS' ? firstStatus(payload) : undefined;
    if (!status) return undefined;

    const said = membersOf(status);
    const { contentId } = membersOf(said.media);
    if (contentId && contentId !== url) return undefined;
    if (isBroadcast && !contentId && (!mediaSessionId || said.mediaSessionId !== mediaSessionId))
      return undefined;
    if (requestId === ownRequest && said.mediaSessionId) mediaSessionId = said.mediaSessionId;
    if (said.playerState === 'IDLE' && said.idleReason === 'ERROR') return { failure: CANNOT_PLAY };
    return PLAYING_STATES.includes(textOf(said.playerState)) ? { value: true } : undefined;
  };
}

const firstStatus = (payload: unknown): unknown => listOf(membersOf(payload).status)[0];

function applicationsIn(payload: unknown): (Player & { readonly appId: string })[] {
  return listOf(membersOf(membersOf(payload).status).applications).map((application) => {
    const { appId, sessionId, transportId } = membersOf(application);
    return { appId: textOf(appId), sessionId: textOf(sessionId), transportId: textOf(transportId) };
  });
}
