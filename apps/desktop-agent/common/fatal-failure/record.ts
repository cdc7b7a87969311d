import { isAbsolute, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

import { errorCode } from '#shared/coded-error.ts';

/**
 * Where in our own code a process died, and nothing else: messages and function names may carry what the person
 * works on.
 */
export interface FatalFailure {
  readonly origin: FatalOrigin;
  readonly type: string;
  readonly code: string | null;
  readonly frames: readonly CodeLocation[];
}

export interface CodeLocation {
  /** Relative to the application folder, with slashes. */
  readonly file: string;
  readonly line: number;
  readonly column: number;
}

export type FatalOrigin = 'uncaughtException' | 'unhandledRejection';

const ORIGINS: ReadonlySet<unknown> = new Set<FatalOrigin>(['uncaughtException', 'unhandledRejection']);
const TYPES: ReadonlySet<unknown> = new Set([
  'Error',
  'TypeError',
  'RangeError',
  'ReferenceError',
  'SyntaxError',
  'URIError',
  'EvalError',
  'AggregateError',
]);
const CODES: ReadonlySet<unknown> = new Set([
  'EPIPE',
  'ECONNRESET',
  'ECONNREFUSED',
  'EADDRINUSE',
  'EACCES',
  'EPERM',
  'ENOENT',
  'ENOSPC',
  'EMFILE',
  'ENOMEM',
  'ERR_MODULE_NOT_FOUND',
  'MODULE_NOT_FOUND',
  'ERR_IPC_CHANNEL_CLOSED',
  'ERR_STREAM_DESTROYED',
  'ERR_WORKER_OUT_OF_MEMORY',
  'ERR_ASSERTION',
]);
const OWN_FILE = /^(?:apps\/desktop-agent\/(?:src|common)|shared)\/[\w./-]+\.(?:ts|mjs|js)$/;

const MAXIMUM_STACK_LENGTH = 16_384;
const MAXIMUM_STACK_LINES = 32;
const MAXIMUM_FRAMES = 8;
const MAXIMUM_FILE_LENGTH = 240;
const MAXIMUM_POSITION = 10_000_000;

/** Keeps of a record what may be known outside the process; null when it is none. */
export function normalizeRuntimeFailure(value: unknown): FatalFailure | null {
  const { origin, type, code, frames } = (value ?? {}) as Partial<Record<keyof FatalFailure, unknown>>;
  if (!isOrigin(origin)) return null;
  const entries: unknown[] = Array.isArray(frames) ? frames.slice(0, MAXIMUM_STACK_LINES) : [];
  return {
    origin,
    type: TYPES.has(type) ? String(type) : 'Error',
    code: CODES.has(code) ? String(code) : null,
    frames: entries.filter(isOwnLocation).slice(0, MAXIMUM_FRAMES).map(bareLocation),
  };
}

/** The record of an error that nobody has caught; null for any other `origin`. */
export function runtimeFailure(error: unknown, origin: string, appRoot: string): FatalFailure | null {
  const { stack, name } = (error ?? {}) as Partial<Error>;
  const lines = String(stack ?? '')
    .slice(0, MAXIMUM_STACK_LENGTH)
    .split('\n');
  return normalizeRuntimeFailure({
    origin,
    type: name,
    code: errorCode(error),
    frames: lines.slice(1, 1 + MAXIMUM_STACK_LINES).flatMap((line) => locationIn(line, appRoot)),
  });
}

const STACK_LINE = /^\s*at (?:async )?(?:.* \()?((?:file:\/\/\/|\/|[a-z]:\\).*):(\d+):(\d+)\)?$/i;

function locationIn(line: string, appRoot: string): CodeLocation[] {
  const [, place, row, column] = STACK_LINE.exec(line) ?? [];
  const path = place && pathOf(place);
  if (!path) return [];
  const file = relative(appRoot, path).split(sep).join('/');
  return [{ file, line: Number(row), column: Number(column) }];
}

function pathOf(place: string): string | undefined {
  if (isAbsolute(place)) return place;
  try {
    return fileURLToPath(place);
  } catch {
    return undefined;
  }
}

function isOrigin(value: unknown): value is FatalOrigin {
  return ORIGINS.has(value);
}

function isOwnLocation(value: unknown): value is CodeLocation {
  const { file, line, column } = (value ?? {}) as Partial<CodeLocation>;
  return (
    typeof file === 'string' &&
    file.length <= MAXIMUM_FILE_LENGTH &&
    OWN_FILE.test(file) &&
    !file.split('/').some((segment) => ['', '.', '..'].includes(segment)) &&
    [line, column].every(isPosition)
  );
}

function isPosition(value: unknown): boolean {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MAXIMUM_POSITION;
}

function bareLocation({ file, line, column }: CodeLocation): CodeLocation {
  return { file, line, column };
}
