import { type FatalFailure, normalizeRuntimeFailure } from '#common/fatal-failure/record.ts';
import { mcpFailureMetadata } from '#shared/processes/mcp-failure-metadata.ts';
import type { RuntimeOperationFailure } from '#shared/processes/messages.ts';
import { isBrowserConnectivityFailure } from '#shared/web/connectivity.ts';
import type { PageView } from '#shell/types/index.ts';
import type { OptionalDiagnostics } from './optional-diagnostics.ts';

export interface StartupFailureDetails {
  readonly startupStage?: string;
  readonly timeoutMs?: number;
  readonly childExitCode?: number | null;
  readonly childExitSignal?: string | null;
  readonly failure?: FatalFailure | null;
}

export interface RuntimeExitDetails {
  readonly stage: string;
  readonly code: number | null;
  readonly signal: string | null;
  readonly failure?: FatalFailure | null;
}

export interface PageFailureDetails {
  readonly url?: string;
  readonly code?: number | null;
  readonly reason?: string;
}

export interface LinkedPageDetails {
  readonly source: PageView | string | undefined;
  readonly destination: string;
  /** The engine's word for where the page should open. */
  readonly chromiumDisposition?: string;
  /** Where the host opens it. */
  readonly orvanDisposition?: string;
}

type LogLevel = 'info' | 'warn' | 'error';
type LogRecord = Readonly<Record<string, unknown>> & { readonly level: LogLevel; readonly event: string };

/** One line in the log for every failure, and a report for those worth an engineer's attention. */
export interface LifecycleDiagnostics {
  /** Returns the error for the caller to throw. Reported once, however many layers pass it on. */
  captureStartupFailure(error: unknown, phase: string, details?: StartupFailureDetails): Error;
  captureBrowserLifecycleFailure(kind: string, details: PageFailureDetails): LogRecord;
  captureLocalRuntimeFailure(details: RuntimeExitDetails): LogRecord;
  captureLocalRuntimeOperationFailure(details: RuntimeOperationFailure): LogRecord;
  logBrowserConsoleError(page: PageView | string | undefined, message: string): LogRecord;
  logLinkedBrowserPage(details: LinkedPageDetails): LogRecord;
}

/** Page processes that the system ended, not a fault of theirs. */
const EXTERNAL_TERMINATIONS: ReadonlySet<unknown> = new Set(['killed', 'memory-eviction']);

export function createLifecycleDiagnostics(options: {
  readonly reports: Pick<OptionalDiagnostics, 'withScope' | 'captureException'>;
  readonly scrubText: (value: unknown) => string;
  readonly brandName?: string;
  readonly platform?: () => string;
  readonly environment?: () => string;
  readonly appVersion?: () => string;
  readonly logger?: Pick<Console, LogLevel>;
}): LifecycleDiagnostics {
  const { reports, scrubText, brandName = 'Application', logger = console } = options;
  const { platform = unknown, environment = unknown, appVersion = unknown } = options;
  const reportedStartupErrors = new WeakSet<Error>();

  function captureStartupFailure(
    cause: unknown,
    phase: string,
    { startupStage, timeoutMs, childExitCode, childExitSignal, failure }: StartupFailureDetails = {},
  ): Error {
    const error =
      cause instanceof Error ? cause : new Error(String(cause ?? '') || `${brandName} startup failed.`);
    if (reportedStartupErrors.has(error)) return error;
    reportedStartupErrors.add(error);
    report(error, 'fatal', {
      tags: {
        'startup.phase': short(phase),
        'runtime.platform': platform(),
        'runtime.environment': short(environment(), 30),
      },
      extras: {
        appVersion: appVersion(),
        startupStage: short(startupStage),
        timeoutMs: Number(timeoutMs) || 0,
        childExitCode: integerOrNull(childExitCode),
        childExitSignal: childExitSignal?.slice(0, 30) || null,
        ...childFailureOf(failure, 'childFailure'),
      },
    });
    return error;
  }

  function captureBrowserLifecycleFailure(kind: string, details: PageFailureDetails): LogRecord {
    const { url, code = null, reason } = details;
    const lostConnection = kind === 'navigation' && isBrowserConnectivityFailure(code);
    const exited = kind === 'renderer_exit';
    const ended = exited && EXTERNAL_TERMINATIONS.has(reason);
    const record = log({
      level: lostConnection || ended ? 'warn' : 'error',
      event: 'browser_lifecycle_failure',
      kind: short(kind),
      origin: diagnosticOrigin(url),
      code,
      reason: short(scrubText(reason), 120),
    });
    if (lostConnection) return record;
    report(
      new Error(`Browser lifecycle failure: ${record.kind} (${record.reason})`),
      ended ? 'warning' : 'error',
      {
        tags: {
          ...(exited && { 'browser.exit.reason': record.reason }),
          'browser.failure': record.kind,
          'browser.origin': record.origin,
          'runtime.platform': platform(),
        },
        extras: { code, reason: record.reason },
      },
    );
    return record;
  }

  function captureLocalRuntimeFailure(details: RuntimeExitDetails): LogRecord {
    const code = integerOrNull(details.code);
    const signal = details.signal?.slice(0, 30) || null;
    const failure = normalizeRuntimeFailure(details.failure);
    const record = log({
      level: 'error',
      event: 'local_runtime_failure',
      stage: short(details.stage),
      code,
      signal,
      ...childFailureOf(failure, 'failure'),
    });
    report(runtimeExitError(code ?? signal ?? 'unknown', failure), 'fatal', {
      tags: {
        'runtime.failure': 'local_server_exit',
        'runtime.stage': record.stage,
        'runtime.platform': platform(),
        ...(failure && { 'runtime.failure.origin': failure.origin }),
      },
      extras: { exitCode: code, exitSignal: signal, ...childFailureOf(failure, 'childFailure') },
    });
    return record;
  }

  function captureLocalRuntimeOperationFailure(details: RuntimeOperationFailure): LogRecord {
    const metadata = mcpFailureMetadata(details);
    const record = log({
      level: 'error',
      event: 'local_runtime_operation_failure',
      kind: short(details.kind),
      operation: short(details.operation),
      stage: short(details.stage),
      origin: diagnosticOrigin(details.origin),
      reason: short(details.reason),
      code: String(details.code ?? '').slice(0, 40) || null,
      ...metadata,
    });
    report(new Error(`Local runtime operation failure: ${record.kind} (${record.reason})`), 'error', {
      tags: {
        'runtime.operation.kind': record.kind,
        'runtime.operation.name': record.operation,
        'runtime.operation.stage': record.stage,
        'runtime.operation.reason': record.reason,
        'runtime.operation.origin': record.origin,
        'runtime.platform': platform(),
      },
      extras: { code: record.code, ...metadata },
    });
    return record;
  }

  function logBrowserConsoleError(page: PageView | string | undefined, message: string): LogRecord {
    return log({
      level: 'warn',
      event: 'browser_page_console_error',
      origin: diagnosticOrigin(page),
      message: scrubText(message) || 'Page console error',
    });
  }

  function logLinkedBrowserPage(details: LinkedPageDetails): LogRecord {
    const { source, destination, chromiumDisposition, orvanDisposition } = details;
    return log({
      level: 'info',
      event: 'browser_linked_page',
      sourceOrigin: diagnosticOrigin(source),
      destinationOrigin: diagnosticOrigin(destination),
      chromiumDisposition: short(chromiumDisposition, 40, 'default'),
      orvanDisposition: short(orvanDisposition, 40, 'foreground-tab'),
      activatesTab: orvanDisposition === 'foreground-tab',
    });
  }

  function log<Entry extends LogRecord>(record: Entry): Entry {
    logger[record.level](JSON.stringify(record));
    return record;
  }

  function report(
    error: Error,
    level: 'fatal' | 'error' | 'warning',
    { tags, extras }: { tags: Record<string, string>; extras: Record<string, unknown> },
  ): void {
    reports.withScope((scope) => {
      scope.setLevel(level);
      for (const [name, value] of Object.entries(tags)) scope.setTag(name, value);
      for (const [name, value] of Object.entries(extras)) scope.setExtra(name, value);
      reports.captureException(error);
    });
  }

  return Object.freeze({
    captureStartupFailure,
    captureBrowserLifecycleFailure,
    captureLocalRuntimeFailure,
    captureLocalRuntimeOperationFailure,
    logBrowserConsoleError,
    logLinkedBrowserPage,
  });
}

/** The only part of an address that diagnostics ever see. */
export function diagnosticOrigin(page: PageView | string | undefined): string {
  const address = typeof page === 'string' ? page : page?.state.url;
  return URL.parse(address ?? '')?.origin ?? 'unknown';
}

/** Reports that the runtime has ended, and says whether it is to be replaced. Neither for an end that was wanted. */
export function handleUnexpectedLocalRuntimeExit(exit: {
  readonly quitting: boolean;
  readonly code: number | null;
  readonly signal: string | null;
  readonly stage: string;
  readonly capture: (details: RuntimeExitDetails) => void;
}): boolean {
  const { quitting, code, signal, stage, capture } = exit;
  if (quitting || code === 0) return false;
  capture({ code, signal, stage });
  return true;
}

/** The error for the end of the runtime. Report services show it as if it had been thrown in the runtime's own code. */
function runtimeExitError(end: number | string, failure: FatalFailure | null): Error {
  const error = new Error(`Local runtime exited unexpectedly (${end})`);
  if (!failure) return error;
  error.name = failure.type;
  const places = failure.frames.map(({ file, line, column }) => `    at app:///${file}:${line}:${column}`);
  error.stack = [`${error.name}: ${error.message}`, ...places].join('\n');
  return error;
}

function childFailureOf<Name extends string>(value: unknown, name: Name) {
  const failure = normalizeRuntimeFailure(value);
  return failure ? { [name]: failure } : {};
}

function short(value: unknown, length = 60, fallback = 'unknown'): string {
  return String(value ?? '').slice(0, length) || fallback;
}

function integerOrNull(value: unknown): number | null {
  return Number.isInteger(value) ? Number(value) : null;
}

function unknown(): string {
  return 'unknown';
}
