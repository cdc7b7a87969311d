import { createProductPolicy, type ProductPolicy } from '../policy/product-policy.ts';
import { createReleasePolicy, type ReleasePolicy } from '../policy/release-policy.ts';
import { createSiteAddresses, type SiteAddresses } from '../policy/site-urls.ts';
import { createRemoteConfig, type RemoteConfig, type RemoteConfigOptions } from './remote-config.ts';

/** What the hosted service sets for this build, and the questions it answers. */
export interface ConfigurationServices {
  readonly productPolicy: ProductPolicy;
  readonly remoteConfig: RemoteConfig;
  readonly releasePolicy: ReleasePolicy;
  readonly siteAddresses: SiteAddresses;
}

export function createConfigurationServices(
  options: Omit<RemoteConfigOptions, 'productPolicy'>,
): ConfigurationServices {
  const { env, now } = options;
  const productPolicy = createProductPolicy(env, now);
  const remoteConfig = createRemoteConfig({ ...options, productPolicy });
  return {
    productPolicy,
    remoteConfig,
    releasePolicy: createReleasePolicy(
      env,
      productPolicy,
      () => remoteConfig.remoteOverrides().disabledActions,
    ),
    siteAddresses: createSiteAddresses(productPolicy),
  };
}
