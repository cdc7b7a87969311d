import { randomUUID } from 'node:crypto';

import { membersOf, withoutAbsent } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { redactEnrollmentDebug } from './redaction.ts';

/** What support may see of a device that could not sign in: where it failed and on what, never with what. */
export interface EnrollmentDebug {
  readonly id: string;
  readonly timestamp: string;
  readonly stage: string;
  readonly error: ErrorDetails | null;
  readonly [field: string]: unknown;
}

export interface EnrollmentDebugContext {
  readonly stage?: string;
  readonly appVersion?: string;
  readonly operation?: string;
  readonly storageBackend?: string;
  readonly asyncEncryptionAvailable?: boolean;
  readonly asyncDecryptionAvailable?: boolean;
  readonly [field: string]: unknown;
}

export type ErrorDetails = { readonly [field: string]: unknown };

const MAXIMUM_REPORT_LENGTH = 64_000;
const MAXIMUM_CAUSES = 4;
const SECRET_VARIABLE = /TOKEN|SECRET|PASSWORD|API_KEY|PRIVATE_KEY/i;
const PROXY_VARIABLES = ['HTTPS_PROXY', 'HTTP_PROXY', 'https_proxy', 'http_proxy'] as const;
const STORAGE_FIELDS = [
  'operation',
  'storageBackend',
  'asyncEncryptionAvailable',
  'asyncDecryptionAvailable',
];
const REQUEST_FIELDS = [
  'requestId',
  'clientRequestId',
  'diagnosticId',
  'credentialState',
  'authTransportPhase',
  'authResponseContentType',
  'authEndpoint',
  'enrollmentHttpStatus',
];
const ERROR_FIELDS = [
  'name',
  'message',
  'code',
  'errno',
  'syscall',
  'path',
  'hostname',
  'address',
  'port',
  'reason',
  'library',
  'stack',
];

/** Draws up the report of a failure. `secrets` are texts that it must not hold, beside those of the environment. */
export function createEnrollmentDebug(
  failure: unknown,
  context: EnrollmentDebugContext = {},
  secrets: readonly string[] = [],
  env: EnvironmentVariables = process.env,
): EnrollmentDebug {
  const redact = createRedactor([...secretsIn(env), ...secrets]);
  const failed = membersOf(failure);
  const native = membersOf(failed.nativeDiagnostic);
  return {
    id: randomUUID(),
    timestamp: new Date().toISOString(),
    stage: redact(failed.hostedAccessStage || context.stage || 'account_verification'),
    platform: process.platform,
    architecture: process.arch,
    engineVersion: process.versions.node,
    shellVersion: null,
    appVersion: redact(context.appVersion || env.ORVAN_DESKTOP_VERSION),
    proxyConfigured: PROXY_VARIABLES.some((name) => Boolean(env[name])),
    extraCaConfigured: env.NODE_EXTRA_CA_CERTS !== undefined,
    tlsVerificationDisabled: env.NODE_TLS_REJECT_UNAUTHORIZED === '0',
    ...withoutAbsent({ brokerOrigin: URL.parse(env.ORVAN_AI_BROKER_URL ?? '')?.origin }),
    ...convertMembers(context, STORAGE_FIELDS, (value) =>
      typeof value === 'boolean' ? value : redactText(value, redact),
    ),
    ...convertMembers({ ...context, ...withoutAbsent(failed) }, REQUEST_FIELDS, (value) =>
      plainOf(value, redact),
    ),
    error: errorDetails(failure, redact),
    ...(failed.nativeDiagnostic !== undefined && {
      native: {
        stage: redact(native.stage),
        operation: redact(native.operation),
        storageBackend: redact(native.storageBackend),
        asyncEncryptionAvailable: native.asyncEncryptionAvailable === true,
        asyncDecryptionAvailable: native.asyncDecryptionAvailable === true,
        error: errorDetails(native.error, redact),
      },
    }),
  };
}

type Redact = (value: unknown) => string;

/** All texts of one report share one budget. */
function createRedactor(secrets: readonly string[]): Redact {
  let left = MAXIMUM_REPORT_LENGTH;
  return (value) => {
    const text = redactEnrollmentDebug(value, secrets).slice(0, left);
    left -= text.length;
    return text;
  };
}

function secretsIn(env: EnvironmentVariables): string[] {
  return Object.entries(env).flatMap(([name, value]) => (SECRET_VARIABLE.test(name) && value ? [value] : []));
}

function errorDetails(
  value: unknown,
  redact: Redact,
  causes = 0,
  seen = new Set<object>(),
): ErrorDetails | null {
  if (value === null || value === undefined || causes > MAXIMUM_CAUSES) return null;
  if (typeof value !== 'object') return { message: redact(value) };
  if (seen.has(value)) return { message: 'Circular cause omitted' };
  seen.add(value);
  const { cause, errors } = membersOf(value);
  const inner = (error: unknown) => errorDetails(error, redact, causes + 1, seen);
  return {
    ...convertMembers(membersOf(value), ERROR_FIELDS, (field) => plainOf(field, redact)),
    ...(cause !== undefined && { cause: inner(cause) }),
    ...(Array.isArray(errors) && { errors: errors.slice(0, 3).map(inner) }),
  };
}

/** A number, or a text without its secrets. */
function plainOf(value: unknown, redact: Redact): unknown {
  return typeof value === 'number' ? value : redactText(value, redact);
}

function redactText(value: unknown, redact: Redact): string | undefined {
  return typeof value === 'string' ? redact(value) : undefined;
}

/** The named members as the conversion gives them, without those that it leaves out. */
function convertMembers(
  record: Readonly<Record<string, unknown>>,
  names: readonly string[],
  convert: (value: unknown) => unknown,
): object {
  return withoutAbsent(Object.fromEntries(names.map((name) => [name, convert(record[name])])));
}
