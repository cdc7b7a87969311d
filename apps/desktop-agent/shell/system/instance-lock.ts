import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import {
  access,
  chmod,
  constants,
  mkdir,
  mkdtemp,
  readFile,
  rm,
  truncate,
  writeFile,
} from 'node:fs/promises';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { errorMessage } from '#shared/coded-error.ts';
import type { InstanceLock, Launch, Off, TakeInstanceLock } from '../types/index.ts';

/**
 * How soon the holder is asked again. The holder answers on its socket a moment after it has the lock, and no
 * more while it quits.
 */
const RETRY_MS = 50;

/**
 * How long a launch waits for the other application. An application that is quitting is gone by then, also
 * when its engine hangs and is given its 30 seconds.
 */
const HAND_OVER_LIMIT_MS = 60_000;

/** Names the holder's socket when that cannot lie in the data folder. */
const ADDRESS_FILE = 'instance.address';

export const takeInstanceLock: TakeInstanceLock = async ({ folder, launch }) => {
  await mkdir(folder, { recursive: true });
  // Other people of the machine have no business in it. Some file systems know no such thing.
  await chmod(folder, 0o700).catch(() => {});
  // The lock's own error would not say which folder it was.
  await access(folder, constants.W_OK);
  const deadline = Date.now() + HAND_OVER_LIMIT_MS;
  while (Date.now() < deadline) {
    const releaseFile = await lockFile(join(folder, 'instance.lock'));
    if (releaseFile) return holdLock(folder, releaseFile);
    const socketPath =
      socketInside(folder) ?? (await readFile(join(folder, ADDRESS_FILE), 'utf8').catch(() => ''));
    if (socketPath && (await handOver(socketPath, launch))) return undefined;
    await sleep(RETRY_MS);
  }
  throw new Error('It runs already, but does not answer. Log out and in again, then try again.');
};

/** Locks a file by the database's own lock, which ends with the process, however that ends; Node has no other. */
async function lockFile(path: string): Promise<(() => void) | undefined> {
  const { DatabaseSync } = await import('node:sqlite');
  const database = new DatabaseSync(path);
  try {
    // A journal on the disk would need space there, and a full disk would keep the application from starting.
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE');
    return () => database.close();
  } catch (error) {
    database.close();
    const message = errorMessage(error);
    if (message.includes('locked')) return undefined;
    if (!message.includes('not a database')) throw error;
    // Nothing is kept in it, so a damaged one is emptied; its locks stay, unlike those of a file put in its place.
    await truncate(path);
    return lockFile(path);
  }
}

async function holdLock(folder: string, releaseFile: () => void): Promise<InstanceLock> {
  const waiting: Launch[] = [];
  const listeners = new Set<(launch: Launch) => 'taken' | 'later'>();
  const server = createServer({ allowHalfOpen: true }, async (socket) => {
    const launch = readLaunch(await readAll(socket));
    if (launch && listeners.size === 0) waiting.push(launch);
    const isTaken = launch && [...listeners].every((listener) => listener(launch) === 'taken');
    socket.end(isTaken ? 'taken' : '');
  });
  const inside = socketInside(folder);
  if (inside) {
    // Left by a holder that was killed; nobody else may be listening there while we have the lock.
    await rm(inside, { force: true });
    await listen(server, inside);
  } else await listenOutside(server, folder);
  server.unref();

  return Object.freeze({
    onLaunch(listener: (launch: Launch) => 'taken' | 'later'): Off {
      const entry = (launch: Launch) => listener(launch);
      listeners.add(entry);
      for (const launch of waiting.splice(0)) entry(launch);
      return () => void listeners.delete(entry);
    },
    turnAway: () => void server.close(),
    async release() {
      await new Promise((resolve) => server.close(resolve));
      releaseFile();
    },
  });
}

function listen(server: Server, socketPath: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(socketPath, resolve);
  });
}

/** Hands a launch to the application that runs. False when nobody took it. */
async function handOver(socketPath: string, launch: Launch): Promise<boolean> {
  const socket = connect(socketPath);
  // One that hangs would keep us for ever.
  socket.setTimeout(HAND_OVER_LIMIT_MS, () => socket.destroy());
  socket.end(JSON.stringify(launch));
  return (await readAll(socket)) === 'taken';
}

/**
 * Reads a message to its end. Whatever came before the other side was done or went away; the socket can still
 * be written to.
 */
function readAll(socket: Socket): Promise<string> {
  return new Promise((resolve) => {
    let message = '';
    socket.setEncoding('utf8').on('data', (part) => {
      message += part;
    });
    for (const end of ['end', 'error', 'close']) socket.once(end, () => resolve(message));
  });
}

function readLaunch(message: string): Launch | undefined {
  try {
    const { arguments: list, workingFolder, data } = JSON.parse(message);
    const isLaunch = Array.isArray(list) && typeof workingFolder === 'string' && typeof data === 'object';
    return isLaunch ? { arguments: list.map(String), workingFolder, data: data ?? {} } : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The path of the socket in the data folder. Undefined where that cannot hold it: systems allow such paths a
 * hundred characters or so.
 */
function socketInside(folder: string): string | undefined {
  const path = join(folder, 'instance.socket');
  return process.platform !== 'win32' && Buffer.byteLength(path) < 100 ? path : undefined;
}

/**
 * Listens at an address outside the data folder, which that folder tells. It is a new one each time: others
 * could take a name first that they can guess.
 */
async function listenOutside(server: Server, folder: string): Promise<void> {
  const isPipe = process.platform === 'win32';
  const path = isPipe
    ? `\\\\.\\pipe\\orvanta-${randomUUID()}`
    : join(await mkdtemp(join(tmpdir(), 'orvanta-')), 'socket');
  if (!isPipe) server.once('close', () => rmSync(dirname(path), { recursive: true, force: true }));
  await listen(server, path);
  await writeFile(join(folder, ADDRESS_FILE), path, { mode: 0o600 });
}
