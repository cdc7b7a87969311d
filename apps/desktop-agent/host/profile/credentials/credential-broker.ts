/*
 * Answers the runtime's requests to set up protected storage and to read, write and delete
 * secrets. A request is checked, mapped to a storage key and run as an operation that moves items
 * between the credential file and the protected storage; what it throws is turned into a failure
 * answer. Changes to one key take turns in a queue, and reads wait for the changes ahead of them.
 * A trace goes along with each request, noting the step reached and the texts that must be struck
 * out of reports about the account.
 */
import { credentialDebugSecrets, redactEnrollmentDebug } from '#common/enrollment-debug/redaction.ts';
import { createEnrollmentDebug } from '#common/enrollment-debug/report.ts';
import { createFileQueue } from '#common/storage/file-queue.ts';
import { errorCode, errorMessage, failureFacts } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';
import {
  type CredentialAnswer,
  type CredentialFailure,
  type CredentialOperation,
  SECURE_CREDENTIAL_SERVICES,
} from '#shared/processes/credentials.ts';
import type { RuntimeRequest } from '#shared/processes/messages.ts';
import type { Decrypted, Secrets } from '#shell/types/index.ts';
import {
  type CredentialFile,
  isSealedUnasked,
  secureCredentialStorageKey,
  updateReencryptedCredential,
  withItem,
  withoutItem,
} from './credential-file.ts';
import type { SecureStorage } from './secure-storage.ts';
import { classifySecureStorageError, isUnreadable } from './secure-storage-error.ts';

/** Which step an operation has reached, and what it has seen that nobody else may see. */
interface Trace {
  step: 'validate' | 'verify' | 'read_store' | 'decrypt' | 'encrypt' | 'write_store';
  readonly secrets: string[];
}

type CredentialRequest = RuntimeRequest<'orvan-credentials:request'>;
type Operation = (key: string, value: unknown, trace: Trace) => Promise<CredentialAnswer>;

/**
 * The one service that takes the set-up operations and whose failures are redacted and, if the
 * build wants it, reported in detail.
 */
const ACCOUNT_SERVICE = 'orvan_broker';
/** The secrets that the runtime may have. Saved passwords never leave the host. */
const SERVICES: ReadonlySet<string> = new Set(
  SECURE_CREDENTIAL_SERVICES.filter((service) => service !== 'website_passwords'),
);

/**
 * Keeps the runtime's secrets: it is a plain process that the system's protected storage would not know. Every answer
 * tells its own failure.
 */
export function createCredentialBroker(options: {
  readonly file: CredentialFile;
  readonly storage: SecureStorage;
  readonly backend: Secrets['backend'];
  readonly activeLocalProfileId: () => string | null;
  /** False while no runtime is supposed to ask. */
  readonly serving: () => boolean;
  readonly appVersion: string;
  /** Adds a report of what failed to the account's answers. */
  readonly enrollmentDebug: boolean;
}): (request: CredentialRequest) => Promise<CredentialAnswer> {
  const { file, storage, activeLocalProfileId, serving } = options;
  const changes = createFileQueue();

  const setupOperations: Partial<Record<CredentialOperation, (trace: Trace) => unknown>> = {
    'setup-status': () => storage.setup.status(),
    'setup-enable': () => storage.setup.enable(),
    'setup-verify'(trace) {
      storage.setup.requireEnabled();
      trace.step = 'verify';
      return storage.verify();
    },
  };

  const operations: Partial<Record<CredentialOperation, Operation>> = {
    async get(key, _, trace) {
      const item = await read(key, trace);
      if (item === undefined) return { ok: true, value: null };
      // Noted before opening is tried, so that an error which quotes the sealed item can be
      // redacted too.
      trace.secrets.push(item);
      trace.step = 'decrypt';
      const sealed = Buffer.from(item, 'base64');
      const opened = isSealedUnasked(key)
        ? storage.unasked.open(sealed)
        : storage.decryptSecureString(sealed);
      const { text, reencrypt } = await opened.catch(whereReadable);
      const value = parseJson(text);
      // Reached by text that is not JSON and by what whereReadable gives for an item that cannot
      // be opened. The item stays in the file, and returning here keeps it from being sealed
      // again.
      if (value === undefined) return { ok: true, value: null, credentialInvalid: true };
      trace.secrets.push(text, ...credentialDebugSecrets(value));
      // Sealing again happens outside the queue, so a set or delete may finish meanwhile. The
      // update is therefore given the item that was read, and leaves the store alone if the key no
      // longer holds it.
      if (reencrypt) {
        const replacement = await seal(key, text, trace);
        trace.step = 'write_store';
        await file.updateSecureCredentials((store) =>
          updateReencryptedCredential(store, key, item, replacement),
        );
      }
      return { ok: true, value };
    },

    async has(key, _, trace) {
      return { ok: true, value: (await read(key, trace)) !== undefined };
    },

    async set(key, value, trace) {
      // Any falsy value, not just null, is kept as an empty object.
      const item = await seal(key, JSON.stringify(value || {}), trace);
      trace.step = 'write_store';
      await file.updateSecureCredentials((store) => withItem(store, key, item));
      return { ok: true };
    },

    async delete(key, _, trace) {
      trace.step = 'write_store';
      await file.updateSecureCredentials((store) => withoutItem(store, key));
      return { ok: true };
    },
  };

  async function read(key: string, trace: Trace): Promise<string | undefined> {
    trace.step = 'read_store';
    return (await file.readSecureCredentials()).items[key];
  }

  async function seal(key: string, text: string, trace: Trace): Promise<string> {
    trace.step = 'encrypt';
    const sealed = isSealedUnasked(key) ? storage.unasked.seal(text) : storage.encryptSecureString(text);
    return Buffer.from(await sealed).toString('base64');
  }

  async function perform(request: CredentialRequest, trace: Trace): Promise<CredentialAnswer> {
    const { operation, value, profileId } = request;
    const service = String(request.service);
    // For the account, set-up operations end here, without a storage key or a turn in the queue.
    // Its get, set, has and delete find no entry in this table and go on below.
    const setUp = service === ACCOUNT_SERVICE && own(setupOperations, operation);
    if (setUp) return { ok: true, value: await setUp(trace) };
    if (!SERVICES.has(service)) throw new Error('Unsupported credential service.');
    // The key is settled on arrival, so a profile switch while the request waits its turn cannot
    // point it at another profile's secret.
    const key = secureCredentialStorageKey(service, profileId, activeLocalProfileId());
    const stored = own(operations, operation);
    if (!stored) throw new Error('Unsupported credential operation.');
    // Sealing takes its time, and nothing that arrives later may overtake it.
    if (operation === 'set' || operation === 'delete')
      return changes.run(key, () => stored(key, value, trace));
    // An empty turn: it ends once the changes queued earlier for this key are through. The read
    // then runs outside the queue, so a later change need not wait for a slow decryption.
    await changes.run(key, async () => {});
    return stored(key, value, trace);
  }

  async function refusal(cause: unknown, request: CredentialRequest, trace: Trace) {
    // Returns before the deferral below, as nothing has failed: the storage has just not been set
    // up.
    if (errorCode(cause) === 'SECURE_STORAGE_SETUP_REQUIRED') {
      return failure('SECURE_STORAGE_SETUP_REQUIRED', errorMessage(cause));
    }
    const { code, error, retryable } = classifySecureStorageError(cause);
    const { secureStorageRecoveryAction } = failureFacts(cause);
    storage.setup.defer(secureStorageRecoveryAction);
    // An error classed as retryable is still told as not retryable when it names a recovery
    // action. For the account, the redacted error comes last and so replaces the raw one.
    return {
      ...failure(code, error, retryable && !secureStorageRecoveryAction),
      ...(secureStorageRecoveryAction && { secureStorageRecoveryAction }),
      ...(request.service === ACCOUNT_SERVICE && (await accountReport(cause, error, request, trace))),
    };
  }

  /** What went wrong with the account, in the words that whoever cannot sign in sends to support. */
  async function accountReport(
    cause: unknown,
    error: string,
    { operation }: CredentialRequest,
    { step, secrets }: Trace,
  ): Promise<Pick<CredentialFailure, 'error' | 'nativeDiagnostic'>> {
    // Should redacting or reporting itself throw, a fixed sentence goes out, never the raw error.
    try {
      const redacted = redactEnrollmentDebug(error, secrets);
      if (!options.enrollmentDebug) return { error: redacted };
      const context = {
        stage: 'host_secure_storage',
        operation: `${operation}.${step}`,
        appVersion: options.appVersion,
        storageBackend: await options.backend().catch(() => process.platform),
        asyncEncryptionAvailable: true,
        asyncDecryptionAvailable: true,
      };
      return { error: redacted, nativeDiagnostic: createEnrollmentDebug(cause, context, secrets) };
    } catch {
      return { error: 'Secure credential storage failed.' };
    }
  }

  return async function handleSecureCredentialRequest(request) {
    if (!serving()) {
      return failure('SECURE_STORAGE_STARTING', 'Secure credential storage is still starting.', true);
    }
    // The secrets in the request are noted before anything can fail, so even an early error is
    // redacted.
    const trace: Trace = { step: 'validate', secrets: credentialDebugSecrets(request.value) };
    try {
      // The await is needed: without it a rejection would pass by this catch and reach the caller.
      return await perform(request, trace);
    } catch (error) {
      return refusal(error, request, trace);
    }
  };
}

function failure(code: CredentialFailure['code'], error: string, retryable = false): CredentialFailure {
  return { ok: false, code, error, retryable };
}

/** Nothing in place of what nobody can open any more: whoever kept it there gets it anew. */
function whereReadable(error: unknown): Decrypted {
  if (isUnreadable(error)) return { text: '', reencrypt: false };
  throw error;
}

/** A table's own member of that name, which comes from another process. */
function own<Table extends object, Name extends keyof Table>(
  table: Table,
  name: Name,
): Table[Name] | undefined {
  // Plain indexing would find inherited members, such as toString, and take them for operations.
  return Object.hasOwn(table, name) ? table[name] : undefined;
}
