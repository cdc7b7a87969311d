import type { EnvironmentVariables } from '#shared/processes/environment.ts';

/** Where the hosted service is and what lets this device in. Either may be empty. */
export interface Broker {
  readonly baseURL: string;
  readonly token: string;
}

/**
 * Where the hosted service is, and the token for it. That changes whenever the session is refreshed, so it is read
 * afresh for every call. The address keeps a version at its end, which belongs in front of the paths of AI operations.
 */
export function getAIBrokerConfig(env: EnvironmentVariables = process.env): Broker {
  return {
    baseURL: (env.ORVAN_AI_BROKER_URL ?? '').trim().replace(/\/$/, ''),
    token: (env.ORVAN_AI_BROKER_TOKEN ?? '').trim(),
  };
}

/** What the paths of everything but AI operations are appended to; empty without a service. */
export function brokerServiceBaseUrl(env: EnvironmentVariables = process.env): string {
  return serviceAddress(env.ORVAN_AI_BROKER_URL ?? '');
}

/** The service's address in one form: both ways to write it give the same text. */
export function serviceAddress(address: string): string {
  return address.trim().replace(/\/+$/, '').replace(/\/v1$/, '');
}
