import type { PageConnection } from '#shell/types/index.ts';
import type { PasskeyOperation, PasskeyPageRequest } from './passkey-request.ts';
import type { PasskeyResult } from './passkey-response.ts';
import type { PasskeyStatus } from './passkey-service.ts';

/**
 * Has the host answer a website's passkey calls in the engine's place. The website sees the standard interface.
 *
 * Runs among the scripts of websites as source text.
 */
export function adaptPasskeys(connection: PageConnection): void {
  type Options = {
    readonly publicKey?: PublicKeyCredentialCreationOptions & PublicKeyCredentialRequestOptions;
    readonly mediation?: string;
    readonly signal?: AbortSignal;
  };
  type Credential = Exclude<PasskeyResult, { readonly error: unknown }>;
  type Bytes = { toBase64(options: object): string };
  const FROM_BASE64 = Uint8Array as unknown as { fromBase64(text: string, options: object): Uint8Array };
  const MOST_BYTES = 65_536;

  const { credentials } = navigator;
  if (!isSecureContext || !connection.mainFrame || !credentials || !window.PublicKeyCredential) return;
  const status = () => connection.askUnseen('orvan-passkeys:status') as PasskeyStatus | null;
  const isNative = () => status()?.mode === 'native';
  const unsupported = (message: string) => new DOMException(message, 'NotSupportedError');

  function encode(value: unknown): string {
    const isView = ArrayBuffer.isView(value);
    if (!isView && !(value instanceof ArrayBuffer)) throw new TypeError('Expected credential bytes.');
    if (value.byteLength > MOST_BYTES) throw new TypeError('Credential bytes are too long.');
    const bytes = isView
      ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
      : new Uint8Array(value);
    return (bytes as unknown as Bytes).toBase64({ alphabet: 'base64url', omitPadding: true });
  }

  function decode(text: string | null | undefined): ArrayBufferLike | null {
    return text === null || text === undefined
      ? null
      : FROM_BASE64.fromBase64(text, { alphabet: 'base64url' }).buffer;
  }

  /** A copy of a value without what only the engine could read, such as buffers in extensions. */
  const plain = (value: unknown) => (value === undefined ? undefined : JSON.parse(JSON.stringify(value)));

  const descriptors = (list: readonly PublicKeyCredentialDescriptor[] | undefined) =>
    list &&
    [...list].map(({ type, id, transports }) => ({ type, id: encode(id), transports: plain(transports) }));

  function serialize(operation: PasskeyOperation, options: Options): PasskeyPageRequest {
    const given = options.publicKey ?? ({} as NonNullable<Options['publicKey']>);
    const { challenge, timeout, extensions, rpId, userVerification, allowCredentials } = given;
    const { rp, user, pubKeyCredParams, authenticatorSelection, attestation, excludeCredentials } = given;
    return {
      operation,
      publicKey: {
        challenge: encode(challenge),
        timeout,
        extensions: plain(extensions),
        ...(operation === 'get'
          ? { rpId, userVerification, allowCredentials: descriptors(allowCredentials) }
          : {
              rp: plain(rp),
              user: { ...plain({ ...user, id: undefined }), id: encode(user?.id) },
              pubKeyCredParams: plain(pubKeyCredParams),
              authenticatorSelection: plain(authenticatorSelection),
              attestation,
              excludeCredentials: descriptors(excludeCredentials),
            }),
      },
      mediation: options.mediation,
      requestId: crypto.randomUUID(),
    };
  }

  /** An object that the website takes for one of the engine's. */
  function make(kind: { readonly prototype: object }, fields: object, methods: object): object {
    const hidden = Object.entries(methods).map(([name, value]) => [name, { value, configurable: true }]);
    return Object.create(kind.prototype, {
      ...Object.getOwnPropertyDescriptors(fields),
      ...Object.fromEntries(hidden),
    });
  }

  function credential(operation: PasskeyOperation, result: Credential): object {
    const { id, attachment = null, extensions = {}, transports = [], publicKey = null } = result;
    const { authenticatorData, publicKeyAlgorithm } = result;
    const names =
      operation === 'create'
        ? (['clientDataJSON', 'attestationObject'] as const)
        : (['clientDataJSON', 'authenticatorData', 'signature', 'userHandle'] as const);
    const fieldsAs = <Value>(read: (text: string | null | undefined) => Value) =>
      Object.fromEntries(names.map((name) => [name, read(Reflect.get(result, name))]));

    const response = make(
      operation === 'create' ? AuthenticatorAttestationResponse : AuthenticatorAssertionResponse,
      fieldsAs(decode),
      operation === 'create'
        ? {
            getTransports: () => [...transports],
            getAuthenticatorData: () => decode(authenticatorData),
            getPublicKey: () => decode(publicKey),
            getPublicKeyAlgorithm: () => publicKeyAlgorithm,
          }
        : {},
    );
    const toJSON = () => ({
      id,
      rawId: id,
      type: 'public-key',
      authenticatorAttachment: attachment,
      clientExtensionResults: { ...extensions },
      response: {
        ...fieldsAs((text) => text ?? null),
        ...(operation === 'create' && {
          transports: [...transports],
          authenticatorData,
          publicKey,
          publicKeyAlgorithm,
        }),
      },
    });
    return make(
      PublicKeyCredential,
      { id, rawId: decode(id), type: 'public-key', response, authenticatorAttachment: attachment },
      { getClientExtensionResults: () => ({ ...extensions }), toJSON },
    );
  }

  async function ask(operation: PasskeyOperation, options: Options): Promise<object> {
    const { signal, mediation } = options;
    signal?.throwIfAborted();
    if (mediation === 'conditional')
      throw unsupported("Passkey autofill is not available. Use the website's passkey sign-in button.");
    const request = serialize(operation, options);
    const aborted = Promise.withResolvers<never>();
    const abort = () => {
      connection.send('orvan-passkeys:cancel', request.requestId);
      aborted.reject(signal?.reason);
    };
    signal?.addEventListener('abort', abort, { once: true });
    try {
      const answer = connection.request('orvan-passkeys:request', request) as Promise<PasskeyResult>;
      const result = await Promise.race([answer, aborted.promise]);
      if (!('error' in result)) return credential(operation, result);
      const { name, message } = result.error;
      throw name === 'TypeError' ? new TypeError(message) : new DOMException(message, name);
    } finally {
      signal?.removeEventListener('abort', abort);
    }
  }

  function publish(target: object, name: string, value: (...args: never[]) => unknown): void {
    Object.defineProperty(target, name, { value, configurable: true, enumerable: true, writable: true });
  }

  for (const operation of ['get', 'create'] as const) {
    const native = credentials[operation].bind(credentials) as (options?: Options) => Promise<unknown>;
    publish(credentials, operation, async (options?: Options) =>
      options?.publicKey === undefined || status()?.mode === 'chromium'
        ? native(options)
        : ask(operation, options),
    );
  }

  type Statics = Record<string, ((...args: unknown[]) => Promise<unknown>) | undefined>;
  const statics = PublicKeyCredential as unknown as Statics;
  const PLATFORM = 'isUserVerifyingPlatformAuthenticatorAvailable';
  const nativePlatform = statics[PLATFORM]?.bind(PublicKeyCredential);
  publish(PublicKeyCredential, PLATFORM, async () => {
    const mode = status()?.mode;
    return mode === 'chromium' ? nativePlatform?.() : mode === 'native';
  });
  publish(PublicKeyCredential, 'isConditionalMediationAvailable', async () => false);

  const signals = ['signalUnknownCredential', 'signalAllAcceptedCredentials', 'signalCurrentUserDetails'];
  for (const name of signals.filter((name) => name in PublicKeyCredential))
    publish(PublicKeyCredential, name, async () => {
      throw unsupported('Passkey management signals are not supported yet.');
    });
  const nativeCapabilities = statics.getClientCapabilities?.bind(PublicKeyCredential);
  if (!nativeCapabilities) return;
  publish(PublicKeyCredential, 'getClientCapabilities', async () => {
    const missing = ['conditionalGet', 'conditionalCreate', 'immediateGet', 'relatedOrigins', ...signals];
    const isAvailable = isNative();
    return {
      ...((await nativeCapabilities()) as object),
      ...Object.fromEntries(missing.map((name) => [name, false])),
      userVerifyingPlatformAuthenticator: isAvailable,
      hybridTransport: isAvailable,
    };
  });
}
