import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';

import { type AreaEntry, createAreas, joinTables } from '#shared/areas.ts';
import { RUN_SECRET_PREFIX } from '#shared/processes/own-listener.ts';
import { accountRoutes } from './accounts/account-routes.ts';
import { createAccounts, emptyAccounts } from './accounts/accounts.ts';
import { createAccessCheck } from './accounts/require-access.ts';
import { sessionRoutes } from './accounts/session-routes.ts';
import type { SessionReply } from './accounts/types.ts';
import { createAnswers, loadModelAnswers, type SpecialModels } from './ai/answers.ts';
import type { ModelSettings } from './ai/model/chat-model.ts';
import type { AnsweredOperation, AnswerOperation, AnyAreaAnswer } from './ai/operation.ts';
import { operationRoutes } from './ai/operation-routes.ts';
import { runtimePolicyRoutes } from './ai/runtime-policy.ts';
import { createScriptedReplies, type ScriptedReply } from './ai/scripted-replies.ts';
import { transcriptionRoutes } from './ai/transcription-routes.ts';
import type { AreaParts, Hosted } from './area.ts';
import { HOSTED_AREAS, type HostedAreas } from './areas.ts';
import {
  type ConfigurationChanges,
  configurationRoutes,
  createConfiguration,
} from './configuration/configuration.ts';
import { createSigner, newSigningKey } from './configuration/signing.ts';
import { createListener } from './http/listener.ts';
import { refuse } from './http/replies.ts';
import { type Answer, findAnswer, type Routes } from './http/route.ts';
import { createInterferences, type Interference } from './interference.ts';
import { createOutbox, type Mail } from './mail.ts';
import { createRequestLog, type RequestLog } from './request-log.ts';
import { openState } from './state.ts';
import { supportRoutes } from './support.ts';
import type { BilledTask } from './usage/contract.ts';

// The server, loaded only when it is needed. An import would load the whole HTTP client with it, and whoever
// starts the application would wait for that.
const { createServer } = process.getBuiltinModule('node:http');

export interface HostedServiceOptions extends SpecialModels {
  /** Keeps accounts and credits over a restart, and the mail that went out. Without it they end with the service. */
  readonly folder?: string;
  /** How long an access token lets its device in: 30 days unless told. */
  readonly accessSeconds?: number;
  /** Answers the AI operations. Without a model the service does only what needs none. */
  readonly model?: ModelSettings;
  /** False for a service that runs for days: nobody reads its log, and it would only grow. */
  readonly keepsRequests?: boolean;
  readonly now?: () => number;
}

export interface HostedService extends RequestLog {
  /** What clients get as the address of their AI broker. Its path is a secret: append to it. */
  readonly url: string;
  /** What clients get as the key that checks signed configuration. */
  readonly signingPublicKey: string;
  sign(value: object): string;
  /** Changes the signed configuration from the next request on. */
  publish(changes: ConfigurationChanges): void;
  readonly areas: HostedAreas;
  readonly billedTasks: readonly BilledTask[];
  /** The mail that went out. */
  readonly mails: readonly Mail[];
  /** Lays replies ready for an operation: given in their order, the last one for good. */
  reply(operation: AnsweredOperation, ...replies: readonly ScriptedReply[]): void;
  /** Makes trouble for the next request to a path. */
  interfere(path: string, interference: Interference): void;
  /** A new account and its first session, for tests that have no business with enrolment. */
  enroll(): SessionReply;
  /** Every access token given out so far is refused from now on; refresh tokens go on working. */
  endAccess(): void;
  /** No device gets in any more until it recovers its account. */
  revokeDevices(): void;
  /** Loads what the first question to the model needs, for which the start doesn't wait. */
  loadAnswers(): Promise<unknown>;
  close(): Promise<void>;
}

/** Stands in for the hosted service: the same requests and replies, on this machine alone. */
export async function startHostedService(options: HostedServiceOptions = {}): Promise<HostedService> {
  const { folder, accessSeconds = 30 * 24 * 3600, model, keepsRequests = true, now = Date.now } = options;
  const state = await openState(folder && join(folder, 'state.json'));
  const signer = createSigner(state.section('signing', newSigningKey));
  const log = createRequestLog();
  const outbox = createOutbox(folder && join(folder, 'mail'));
  const accounts = createAccounts(state.section('accounts', emptyAccounts), accessSeconds, now);
  const requireAccess = createAccessCheck(accounts);
  const interferences = createInterferences();
  const { areas, allAreas } = createAreas(HOSTED_AREAS, (entry: AreaEntry<Hosted, AreaParts>) =>
    entry.create(hosted),
  );
  const hosted: Hosted = { areas, state, accounts, requireAccess, signer, outbox, now };
  const configuration = createConfiguration(signer, now, () => ({
    policy: joinTables(allAreas().map((area) => area.policy?.())),
    manifest: joinTables(allAreas().map((area) => area.manifest?.())),
  }));

  const think = createAnswers(model, options);
  const ownAnswers: Readonly<Partial<Record<AnsweredOperation, AnyAreaAnswer>>> = joinTables(
    allAreas().map((area) => area.answers),
  );
  const scripts = createScriptedReplies(
    (question) =>
      ownAnswers[question.operation]?.(question, think as AnswerOperation<never>) ?? think(question),
  );

  const groundRoutes: Routes = {
    ...sessionRoutes(accounts, outbox.send),
    ...accountRoutes(accounts, requireAccess, outbox.send),
    ...operationRoutes(requireAccess, scripts.answer),
    ...transcriptionRoutes(requireAccess, scripts.answer),
    ...runtimePolicyRoutes(requireAccess, () => areas.jobs.sources()),
    ...configurationRoutes(requireAccess, configuration),
    ...supportRoutes(
      state.section('reports', () => []),
      requireAccess,
    ),
  };
  const routes = joinTables([groundRoutes, ...allAreas().map((area) => area.routes)]);

  const answer: Answer = async (request) => {
    const found = findAnswer(routes, request.method, request.path);
    const reply = found ? await found(request) : refuse(UNKNOWN_PATH);
    const saved = state.save();
    // What the caller is told must hold after a crash, too. Of what the AI says nothing is remembered here, so a full
    // disk doesn't silence it; the next request saves again.
    if (request.path.startsWith('/ai/')) saved.catch(() => {});
    else await saved;
    return reply;
  };
  const answerWithTrouble = interferences.around(answer);

  // The same after a restart: links in the mail that went out lead there.
  const address = state.section('address', () => ({
    port: 0,
    secretPath: `${RUN_SECRET_PREFIX}${randomBytes(24).toString('hex')}`,
  }));
  const { secretPath } = address;
  const server = createServer(
    // The application itself ends a connection that it leaves idle. If both did, a question could go out on one that has
    // just been ended here.
    { keepAliveTimeout: 0 },
    createListener(secretPath, (request) => {
      const plain = { ...request, path: withoutVersion(request.path) };
      if (keepsRequests) log.add(plain);
      return answerWithTrouble(plain);
    }),
  );
  address.port = await listen(server, address.port);

  return Object.freeze({
    url: `http://127.0.0.1:${address.port}${secretPath}`,
    signingPublicKey: signer.publicKey,
    sign: signer.sign,
    publish: configuration.publish,
    areas,
    billedTasks: areas.usage.billedTasks,
    requests: log.requests,
    requestsTo: log.requestsTo,
    mails: outbox.mails,
    reply: scripts.reply,
    interfere: interferences.interfere,
    enroll: accounts.enroll,
    endAccess: accounts.endAccess,
    revokeDevices: accounts.revokeDevices,
    loadAnswers: async () => model && loadModelAnswers(),
    async close() {
      server.close();
      server.closeAllConnections();
      await state.save();
    },
  });
}

/** Answers with the port: another one when somebody else has the wanted one by now. */
async function listen(server: Server, wanted: number): Promise<number> {
  const listening = (port: number) => once(server.listen(port, '127.0.0.1'), 'listening');
  await listening(wanted).catch(() => listening(0));
  return (server.address() as AddressInfo).port;
}

const UNKNOWN_PATH = { status: 404, code: 'NOT_FOUND', message: 'The service has nothing at this address.' };

/**
 * A path without a version before it. Clients append the AI paths to whatever address they were given, even
 * one that ends in a version.
 */
function withoutVersion(path: string): string {
  return path.replace(/^\/v1(?=\/(?:ai|capabilities)\/)/, '');
}
