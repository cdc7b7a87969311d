import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { runtimeLog } from '../runtime/runtime-log.ts';
import type { ProcessServices } from '../runtime/services.ts';
import {
  type HostedServices,
  type HostedServicesProblem,
  initializeHostedServices,
} from './access/hosted-services.ts';

const PROBLEMS: Readonly<Record<HostedServicesProblem, string>> = {
  hosted_access: 'hosted access',
  remote_configuration: 'remote configuration',
};

/**
 * Makes the way to the hosted service. It asks for nothing by itself: the account can wait until the user sees the
 * application.
 */
export async function createHostedServices({
  baseRootDir,
  credentials,
  host,
  hostedSession,
  productPolicy,
  recordHostedAccessFailure,
  remoteConfig,
}: ProcessServices): Promise<HostedServices> {
  const services = await initializeHostedServices({
    autoRestore: false,
    restoreAccess: () => hostedSession.restoreBrokerAccess(),
    recordFailure: (error, attempt) =>
      recordHostedAccessFailure(baseRootDir, error, { stage: 'restore', attempt }),
    initializeConfig: () => remoteConfig.initializeRemoteDesktopConfig({ deferRefresh: true }),
    refreshConfig: remoteConfig.refreshRemoteDesktopConfig,
    policyReady: () => productPolicy.getDesktopProductPolicy() !== null,
    accessAllowed: async () => (await credentials.secureStorageSetupStatus()).enabled,
    prepareInteractiveAccess: () => credentials.requestSecureStorageAccess(),
    onError: (problem, error) =>
      runtimeLog.warn(BRAND_NAME, `${PROBLEMS[problem]} is not ready: ${errorMessage(error)}`),
  });
  void services.connected.then(() => host.send({ type: 'orvan-runtime:service-connected' }));
  return services;
}
