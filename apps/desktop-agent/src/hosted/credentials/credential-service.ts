import { type CredentialService, SECURE_CREDENTIAL_SERVICES } from '#shared/processes/credentials.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';

const LOOPBACK_HOSTS = new Set(['127.0.0.1', 'localhost', '[::1]']);

/** The service under which a secret is kept; null for a name that is none. */
export function credentialService(name: string, env: EnvironmentVariables): CredentialService | null {
  const service = SECURE_CREDENTIAL_SERVICES.find((known) => known === name);
  if (service === 'orvan_broker' && usesLocalService(env)) return 'orvan_broker_local';
  return service ?? null;
}

/**
 * Whether the service is a developer's own. Whoever works on the product keeps the account there apart from
 * the real one.
 */
function usesLocalService(env: EnvironmentVariables): boolean {
  if (env.ORVAN_SOURCE_DESKTOP !== '1' || env.ORVAN_ENV !== 'local') return false;
  const url = URL.parse(env.ORVAN_AI_BROKER_URL ?? '');
  return url?.protocol === 'http:' && LOOPBACK_HOSTS.has(url.hostname);
}
