import { beforeEach, expect, test } from 'vitest';

import { scrubDiagnosticEvent, scrubDiagnosticText } from './diagnostics-scrubber.ts';
import { createLifecycleDiagnostics, handleUnexpectedLocalRuntimeExit } from './lifecycle-diagnostics.ts';
import {
  type CrashEvent,
  type CrashReportClient,
  type CrashReportSettings,
  createOptionalDiagnostics,
} from './optional-diagnostics.ts';

let allowed: boolean;
let loads: number;
let broken: boolean;
let sent: CrashEvent[];
let client: ReturnType<typeof createFakeClient>;
let lines: string[];

beforeEach(() => {
  allowed = true;
  loads = 0;
  broken = false;
  sent = [];
  lines = [];
  client = createFakeClient();
});

/** Collects what a crash-report service would get. */
function createFakeClient() {
  let settings: CrashReportSettings;
  let enabled = false;
  let scope: Record<string, unknown> = {};
  const waiting: CrashEvent[] = [];
  const fake: CrashReportClient = {
    initialize: (given) => {
      settings = given;
    },
    setEnabled: (on) => {
      enabled = on;
    },
    withScope(callback) {
      scope = {};
      callback({
        setLevel: (level) => Object.assign(scope, { level }),
        setTag: (name, value) => Object.assign(scope, { [name]: value }),
        setExtra: (name, value) => Object.assign(scope, { [name]: value }),
      });
    },
    captureException(error) {
      const { message, stack } = error as Error;
      if (enabled) waiting.push({ ...scope, stack, exception: { values: [{ value: message }] } });
    },
    async flush() {
      const leaving = waiting.splice(0).map(settings.beforeSend);
      sent.push(...leaving.filter((event) => event !== null));
      return true;
    },
  };
  return fake;
}

const logger = {
  info: (line: string) => lines.push(line),
  warn: (line: string) => lines.push(line),
  error: (line: string) => lines.push(line),
};

function createDiagnostics() {
  const reports = createOptionalDiagnostics({
    load() {
      loads += 1;
      if (broken) throw new Error('no client');
      return client;
    },
    enabled: () => allowed,
    settings: { address: '', sendPersonalData: false, beforeSend: scrubDiagnosticEvent },
    logger,
  });
  const diagnostics = createLifecycleDiagnostics({
    reports,
    scrubText: scrubDiagnosticText,
    brandName: 'Orvanta',
    platform: () => 'linux',
    logger,
  });
  return { reports, ...diagnostics };
}

test.each([
  ['see HTTPS://a.example/x?token=1 now', 'see [url] now'],
  ['from jo.e+x@mail.example.org to you', 'from [email] to you'],
  ['in /Users/joe/a.txt and /home/joe/b.txt', 'in [local-path] and [local-path]'],
  ['in C:\\Users\\joe\\a.txt but c:\\Users\\joe', 'in [local-path] but c:\\Users\\joe'],
  [undefined, ''],
  [`/Users/joe ${'x'.repeat(600)}`, `[local-path] ${'x'.repeat(487)}`],
])('%j is told as %j', (text, scrubbed) => {
  expect(scrubDiagnosticText(text)).toBe(scrubbed);
});

test('without consent nothing is loaded, and failures are still passed on', async () => {
  allowed = false;
  const { reports, captureStartupFailure } = createDiagnostics();
  const error = new Error('no window');
  expect(captureStartupFailure(error, 'application')).toBe(error);
  expect(await reports.flush(10)).toBe(true);
  expect(loads).toBe(0);
});

test('consent that cannot be read is none, and keeps no failure from being told', () => {
  const reports = createOptionalDiagnostics({
    load: () => client,
    enabled() {
      throw new Error('The preferences cannot be read.');
    },
    settings: { address: '', sendPersonalData: false, beforeSend: scrubDiagnosticEvent },
  });
  reports.captureException(new Error('no window'));
  expect(sent).toEqual([]);
});

test('consent is asked again before an event leaves, and the client is loaded once', async () => {
  const { reports } = createDiagnostics();
  reports.captureException(new Error('first'));
  allowed = false;
  await reports.flush(10);
  expect(reports.configure()).toBe(false);
  reports.captureException(new Error('second'));
  allowed = true;
  reports.captureException(new Error('third'));
  await reports.flush(10);
  expect(sent).toMatchObject([{ exception: { values: [{ value: 'third' }] } }]);
  expect(loads).toBe(1);
});

test('a client that cannot be loaded is announced once and disturbs nobody', () => {
  broken = true;
  const { reports } = createDiagnostics();
  reports.captureException(new Error('lost'));
  expect(reports.configure()).toBe(false);
  expect(lines).toEqual(['Optional diagnostics could not initialize; local logging remains available.']);
});

test('a start-up failure is reported once, without what could name the person', async () => {
  const { reports, captureStartupFailure } = createDiagnostics();
  const error = new Error('Cannot open /home/joe/data for joe@example.org');
  const details = { startupStage: 'local_profile', timeoutMs: 45_000, childExitCode: 1 };
  captureStartupFailure(error, 'local_runtime', details);
  captureStartupFailure(error, 'application');
  expect(captureStartupFailure('', 'application').message).toBe('Orvanta startup failed.');
  await reports.flush(10);
  expect(sent).toHaveLength(2);
  expect(sent[0]).toMatchObject({
    level: 'fatal',
    'startup.phase': 'local_runtime',
    startupStage: 'local_profile',
    childExitCode: 1,
    childExitSignal: null,
    exception: { values: [{ value: 'Cannot open [local-path] for [email]' }] },
  });
});

test.each([
  ['navigation', { code: -21, reason: 'ERR_NETWORK_CHANGED' }, 'warn', undefined],
  ['navigation', { code: -105, reason: 'ERR_NAME_NOT_RESOLVED' }, 'error', 'error'],
  ['renderer_exit', { code: 9, reason: 'memory-eviction' }, 'warn', 'warning'],
  ['renderer_exit', { code: 1, reason: 'crashed' }, 'error', 'error'],
])(
  'a page failure of kind %s with %j is logged as %s and reported as %s',
  async (kind, details, log, level) => {
    const { reports, captureBrowserLifecycleFailure } = createDiagnostics();
    captureBrowserLifecycleFailure(kind, { url: 'https://a.example/private?q=1', ...details });
    await reports.flush(10);
    expect(lines.map((line) => JSON.parse(line))).toEqual([
      { level: log, event: 'browser_lifecycle_failure', kind, origin: 'https://a.example', ...details },
    ]);
    expect(sent.map((event) => event.level)).toEqual(level ? [level] : []);
  },
);

test('the end of the runtime is reported with the places it told', async () => {
  const { reports, captureLocalRuntimeFailure } = createDiagnostics();
  const frames = [
    { file: 'shared/a.ts', line: 1, column: 2 },
    { file: 'shared/b.ts', line: 3, column: 4 },
  ];
  const failure = { origin: 'uncaughtException', type: 'TypeError', code: null, frames } as const;
  captureLocalRuntimeFailure({ stage: 'ready', code: null, signal: 'SIGSEGV', failure });
  await reports.flush(10);
  expect(JSON.parse(lines[0]!)).toMatchObject({ event: 'local_runtime_failure', signal: 'SIGSEGV', failure });
  expect(sent[0]).toMatchObject({ 'runtime.failure.origin': 'uncaughtException', exitSignal: 'SIGSEGV' });
  expect(sent[0]!.stack).toBe(
    'TypeError: Local runtime exited unexpectedly (SIGSEGV)\n' +
      '    at app:///shared/a.ts:1:2\n    at app:///shared/b.ts:3:4',
  );
});

test('of a failed operation only fixed words and a known status are kept', () => {
  const { captureLocalRuntimeOperationFailure } = createDiagnostics();
  const fields = { kind: 'site_mcp_connection', operation: 'connect', stage: 'probe', reason: 'refused' };
  const details = { ...fields, code: '', origin: 'https://tools.example/secret' };
  const type = 'orvan-runtime:operation-failure' as const;
  captureLocalRuntimeOperationFailure({ type, ...details, transportStage: 'elsewhere', httpStatus: 503 });
  expect(JSON.parse(lines[0]!)).toEqual({
    level: 'error',
    event: 'local_runtime_operation_failure',
    ...fields,
    origin: 'https://tools.example',
    code: null,
    httpStatus: 503,
  });
});

test.each([
  [{ quitting: false, code: null, signal: 'SIGKILL' }, true],
  [{ quitting: false, code: 0, signal: null }, false],
  [{ quitting: true, code: 1, signal: null }, false],
])('a runtime that ended with %j is replaced: %s', (exit, restarted) => {
  let captured = false;
  const capture = () => {
    captured = true;
  };
  expect(handleUnexpectedLocalRuntimeExit({ ...exit, stage: 'ready', capture })).toBe(restarted);
  expect(captured).toBe(restarted);
});
