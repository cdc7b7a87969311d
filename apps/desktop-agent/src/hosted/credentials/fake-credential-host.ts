import type { CredentialAnswer } from '#shared/processes/credentials.ts';
import type { RuntimeRequest } from '#shared/processes/messages.ts';
import { createFakeHost, type FakeHost } from '../../runtime/fake-host.ts';

type CredentialRequest = RuntimeRequest<'orvan-credentials:request'>;

export interface FakeCredentialHost extends FakeHost {
  /** What it keeps, by service. A value of `undefined` no longer decrypts. */
  readonly secrets: Map<string, unknown>;
  /** "get jira" and so on, in the order of asking. */
  readonly asked: string[];
  /** Answers in its place, or leaves a request waiting with null. */
  answer: (request: CredentialRequest) => CredentialAnswer | null;
  reply(request: CredentialRequest, answer: CredentialAnswer): void;
}

/** A host that keeps secrets in memory, for tests. */
export function createFakeCredentialHost(): FakeCredentialHost {
  const fake = createFakeHost();
  const secrets = new Map<string, unknown>();

  const operations: { [operation: string]: (request: CredentialRequest) => CredentialAnswer } = {
    get({ service }) {
      if (secrets.has(service) && secrets.get(service) === undefined) {
        return { ok: true, value: null, credentialInvalid: true };
      }
      return { ok: true, value: structuredClone(secrets.get(service) ?? null) };
    },
    has: ({ service }) => ({ ok: true, value: secrets.has(service) }),
    set({ service, value }) {
      secrets.set(service, structuredClone(value));
      return { ok: true };
    },
    delete({ service }) {
      secrets.delete(service);
      return { ok: true };
    },
    'setup-status': () => ({ ok: true, value: { enabled: true } }),
    'setup-enable': () => ({ ok: true, value: { enabled: true } }),
    'setup-verify': () => ({ ok: true, value: { ready: true } }),
  };

  const host: FakeCredentialHost = {
    ...fake,
    secrets,
    asked: [],
    answer: (request) => operations[request.operation]!(request),
    reply: (request, answer) =>
      fake.say({ type: 'orvan-credentials:result', requestId: request.requestId, ...answer }),
  };

  fake.channel.send = (message: CredentialRequest) => {
    fake.heard.push(message);
    if (message.type !== 'orvan-credentials:request') return true;
    host.asked.push(`${message.operation} ${message.service}`);
    const answer = host.answer(message);
    if (answer) setImmediate(() => host.reply(message, answer));
    return true;
  };
  return host;
}
