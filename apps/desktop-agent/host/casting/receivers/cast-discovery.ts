// Finds the receivers of the local network that can show video: one question by multicast DNS to every network.
import { createSocket as openSocket, type Socket } from 'node:dgram';

import { errorCode } from '#shared/coded-error.ts';
import { localIPv4Addresses } from './local-address.ts';

const SERVICE_NAME = '_googlecast._tcp.local';
const MDNS_ADDRESS = '224.0.0.251';
const MDNS_PORT = 5353;
const TYPE = Object.freeze({ A: 1, PTR: 12, TXT: 16, SRV: 33 });
const INTERNET = 1;
const CAPABILITY_VIDEO_OUT = 1;
const MAX_NAME_JUMPS = 16;
const HEADER_BYTES = 12;
const RECORD_BYTES = 10;

export interface CastReceiver {
  readonly id: string;
  readonly name: string;
  readonly host: string;
  readonly port: number;
}

export interface CastDiscovery {
  /** Joins a search that is under way. Never fails: it answers whatever is known. */
  scan(timeoutMs?: number): Promise<readonly CastReceiver[]>;
  getDevices(): readonly CastReceiver[];
  /** A code, while nothing is known because the last search failed outright. */
  getLastError(): string | null;
}

interface Options {
  readonly interfaces?: () => readonly string[];
  readonly createSocket?: () => Socket;
  readonly now?: () => number;
  readonly staleAfterMs?: number;
}

export function createCastDiscovery(options: Options = {}): CastDiscovery {
  const { interfaces = localIPv4Addresses, now = Date.now, staleAfterMs = 90_000 } = options;
  const { createSocket = () => openSocket('udp4') } = options;
  const known = new Map<string, { readonly device: CastReceiver; readonly seenAt: number }>();
  let scanning: Promise<readonly CastReceiver[]> | undefined;
  let lastError: string | null = null;

  function getDevices(): readonly CastReceiver[] {
    for (const [id, { seenAt }] of known) if (now() - seenAt > staleAfterMs) known.delete(id);
    return [...known.values()].map(({ device }) => device);
  }

  function scan(timeoutMs = 1_500): Promise<readonly CastReceiver[]> {
    scanning ??= search(timeoutMs).finally(() => {
      scanning = undefined;
    });
    return scanning;
  }

  async function search(timeoutMs: number): Promise<readonly CastReceiver[]> {
    const { promise: over, resolve: finish } = Promise.withResolvers<void>();
    const timers: NodeJS.Timeout[] = [];
    let socket: Socket | undefined;
    let isFatal = false;
    let sent = 0;
    let failed = 0;

    function fail(error: unknown): void {
      isFatal = true;
      lastError = errorCode(error) || 'ERROR';
      finish();
    }

    function ask(asker: Socket): void {
      const addresses = interfaces();
      // A VPN or a container network may have taken over the way that multicast goes by itself.
      for (const address of addresses.length > 0 ? addresses : [undefined]) {
        const missed = (error: unknown) => {
          failed++;
          lastError = errorCode(error) || 'ERROR';
        };
        sent++;
        try {
          if (address) asker.setMulticastInterface(address);
          asker.send(buildCastQuery(), MDNS_PORT, MDNS_ADDRESS, (error) => error && missed(error));
        } catch (error) {
          missed(error);
        }
      }
    }

    try {
      const opened = createSocket();
      socket = opened;
      opened.on('message', (message) => {
        for (const device of parseCastResponse(message)) known.set(device.id, { device, seenAt: now() });
      });
      opened.on('error', fail);
      timers.push(setTimeout(finish, timeoutMs));
      opened.bind(0, () => {
        ask(opened);
        timers.push(setTimeout(ask, Math.max(1, Math.floor(timeoutMs / 3)), opened));
      });
    } catch (error) {
      fail(error);
    }
    await over;
    for (const timer of timers) clearTimeout(timer);
    try {
      socket?.close();
    } catch {
      // It never opened.
    }
    const devices = getDevices();
    if (devices.length > 0 || (!isFatal && (sent === 0 || failed < sent))) lastError = null;
    return devices;
  }

  return Object.freeze({ scan, getDevices, getLastError: () => lastError } satisfies CastDiscovery);
}

export function buildCastQuery(): Buffer {
  const name = SERVICE_NAME.split('.').flatMap((label) => [Buffer.from([label.length]), Buffer.from(label)]);
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt16BE(1, 4);
  return Buffer.concat([header, ...name, Buffer.from([0, 0, TYPE.PTR, 0, INTERNET])]);
}

/** The receivers that a message describes completely. What makes no sense in it is left out. */
export function parseCastResponse(message: Buffer): CastReceiver[] {
  const instances = new Set<string>();
  const services = new Map<string, { readonly port: number; readonly target: string }>();
  const texts = new Map<string, ReadonlyMap<string, string>>();
  const addresses = new Map<string, string>();
  for (const { owner, type, start, end } of parseRecords(message)) {
    const length = end - start;
    if (type === TYPE.PTR && owner === SERVICE_NAME) {
      const instance = readName(message, start);
      if (instance) instances.add(instance.name);
    } else if (type === TYPE.SRV && length >= 7) {
      const target = readName(message, start + 6);
      if (target) services.set(owner, { port: message.readUInt16BE(start + 4), target: target.name });
    } else if (type === TYPE.TXT) texts.set(owner, parseTxt(message.subarray(start, end)));
    else if (type === TYPE.A && length === 4) addresses.set(owner, message.subarray(start, end).join('.'));
  }

  return [...new Set([...instances, ...services.keys()])].flatMap((instance) => {
    const service = services.get(instance);
    const host = service && addresses.get(service.target);
    if (!instance.endsWith(SERVICE_NAME) || !host) return [];
    const text = texts.get(instance);
    const capabilities = Number.parseInt(text?.get('ca') ?? '', 10);
    if (!Number.isNaN(capabilities) && capabilities % 2 !== CAPABILITY_VIDEO_OUT) return [];
    const name = text?.get('fn') || instance.slice(0, -SERVICE_NAME.length - 1);
    return [{ id: text?.get('id') || instance, name, host, port: service.port }];
  });
}

interface DnsRecord {
  readonly owner: string;
  readonly type: number;
  /** Of its data in the message. */
  readonly start: number;
  readonly end: number;
}

function parseRecords(message: Buffer): DnsRecord[] {
  const records: DnsRecord[] = [];
  if (message.length < HEADER_BYTES) return records;
  let at = HEADER_BYTES;
  for (let left = message.readUInt16BE(4); left > 0; left--) {
    const question = readName(message, at);
    if (!question) return records;
    at = question.next + 4;
  }
  const count = message.readUInt16BE(6) + message.readUInt16BE(8) + message.readUInt16BE(10);
  while (records.length < count) {
    const owner = readName(message, at);
    const start = owner ? owner.next + RECORD_BYTES : Number.POSITIVE_INFINITY;
    if (!owner || start > message.length) break;
    const end = start + message.readUInt16BE(start - 2);
    if (end > message.length) break;
    records.push({ owner: owner.name, type: message.readUInt16BE(owner.next), start, end });
    at = end;
  }
  return records;
}

/**
 * Reads a name of a message. Undefined for one that makes no sense. A part of it may stand elsewhere in the
 * message.
 */
function readName(
  message: Buffer,
  start: number,
): { readonly name: string; readonly next: number } | undefined {
  const labels: string[] = [];
  let next: number | undefined;
  let jumps = 0;
  for (let at = start; ; ) {
    const length = message[at];
    if (length === undefined) return undefined;
    if (length === 0) return { name: labels.join('.'), next: next ?? at + 1 };
    if (length >= 0xc0) {
      const low = message[at + 1];
      if (low === undefined || ++jumps > MAX_NAME_JUMPS) return undefined;
      next ??= at + 2;
      at = (length - 0xc0) * 256 + low;
      continue;
    }
    const end = at + 1 + length;
    if (length > 63 || end > message.length) return undefined;
    labels.push(message.toString('utf8', at + 1, end));
    at = end;
  }
}

function parseTxt(data: Buffer): ReadonlyMap<string, string> {
  const entries = new Map<string, string>();
  for (let at = 0; at < data.length; ) {
    const end = at + 1 + (data[at] ?? 0);
    const entry = data.toString('utf8', at + 1, end);
    const split = entry.indexOf('=');
    if (split > 0) entries.set(entry.slice(0, split), entry.slice(split + 1));
    at = end;
  }
  return entries;
}
