import { join } from 'node:path';

import { errorMessage } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { LanguageModel } from '#shared/settings/contract.ts';
import type { HostedService } from '../../../../services/hosted/start-hosted-service.ts';
import { type BrokerConfig, readDevelopmentAIBrokerConfig } from '../app/development-broker.ts';
import { hostLog } from '../app/host-log.ts';
import type { HostSettings } from '../app/host-settings.ts';
import type { Installation } from '../app/installation.ts';

export interface HostedAccess {
  /** Which hosted service the runtime is to use. */
  broker(): Promise<BrokerConfig>;
  /** Loads what the first question needs, for which the start doesn't wait: an update may take it away before that. */
  loadAnswers(): Promise<unknown>;
  /** Address of the local service; empty while none runs. */
  readonly localUrl: string;
  readonly languageModel: LanguageModel;
  readonly canTranscribe: boolean;
  /** What the local service keeps: accounts, the mails that it writes, messages to support. */
  readonly localFolder: string;
  stop(): Promise<void>;
}

/** Finds the hosted service. A build that names none gets one of its own, which runs as long as the application. */
export function createHostedAccess(
  installation: Installation,
  settings: Pick<HostSettings, 'orvanEnvironment' | 'userDataFolder'>,
  env: Readonly<EnvironmentVariables> = process.env,
): HostedAccess {
  const localFolder = join(settings.userDataFolder, 'hosted-service');
  let local: Promise<HostedService> | undefined;
  let localUrl = '';

  async function broker(): Promise<BrokerConfig> {
    const named = readDevelopmentAIBrokerConfig(installation, settings, env);
    if (named.url) return named;
    try {
      local ??= startLocalService(localFolder, env);
      const { url, signingPublicKey } = await local;
      localUrl = url;
      return { url, token: '', configSigningPublicKey: signingPublicKey };
    } catch (error) {
      hostLog.warn(`The local hosted service did not start: ${errorMessage(error)}`);
      return named;
    }
  }

  return Object.freeze({
    broker,
    loadAnswers: async () => (await local)?.loadAnswers(),
    get localUrl() {
      return localUrl;
    },
    get languageModel() {
      if (!local) return 'service';
      return env.ORVAN_MODEL_URL ? 'own' : 'none';
    },
    get canTranscribe() {
      return !local || localServiceSettings(env).transcriptionModel !== undefined;
    },
    localFolder,
    stop: async () => (await local)?.close(),
  });
}

async function startLocalService(
  folder: string,
  env: Readonly<EnvironmentVariables>,
): Promise<HostedService> {
  const { jobLists, ...models } = localServiceSettings(env);
  if (!models.model) hostLog.info('No language model is connected; README.md tells how to connect one.');
  const { startHostedService } = await import('../../../../services/hosted/start-hosted-service.ts');
  const service = await startHostedService({ folder, ...models, keepsRequests: false });
  service.areas.jobs.readJobLists(jobLists);
  service.areas.providers.reachInternetWith(async (url, init) => {
    const { publicMcpFetch } = await import('#common/network/public-fetch.ts');
    return publicMcpFetch(url, init);
  });
  return service;
}

/** What people set for it, as `docs/` says. */
export function localServiceSettings(env: Readonly<EnvironmentVariables>) {
  const { ORVAN_MODEL_URL: url, ORVAN_MODEL_NAME: name = '', ORVAN_MODEL_KEY: key } = env;
  return {
    model: url ? { url, name, key, contextTokens: Number(env.ORVAN_MODEL_CONTEXT) || undefined } : undefined,
    imageModel: specialModelOf(env, env.ORVAN_IMAGE_MODEL_URL, env.ORVAN_IMAGE_MODEL_NAME),
    transcriptionModel: specialModelOf(env, env.ORVAN_TRANSCRIPTION_URL, env.ORVAN_TRANSCRIPTION_NAME),
    jobLists: env.ORVAN_JOB_LISTS,
  };
}

/**
 * The server and key of a model for a special task. It is on the language model's server unless another is
 * named. Its key goes to no other server.
 */
function specialModelOf(env: Readonly<EnvironmentVariables>, ownUrl = '', name = '') {
  const { ORVAN_MODEL_URL: modelUrl = '', ORVAN_MODEL_KEY: key } = env;
  const url = ownUrl || (name && modelUrl);
  if (!url) return undefined;
  const isSameServer = URL.parse(url)?.origin === URL.parse(modelUrl)?.origin;
  return { url, name, key: isSameServer ? key : undefined };
}
