import { textOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';

/** The OAuth client that this installation has for Google's interfaces; without one its id is empty. */
export interface GoogleClient {
  readonly mode: string;
  readonly clientId: string;
  /** Never leaves the runtime but for Google. */
  readonly clientSecret: string;
}

export function googleClient(env: EnvironmentVariables): GoogleClient {
  const setting = (part: 'ID' | 'SECRET') =>
    textOf(env[`ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_${part}`]).trim() ||
    textOf(env[`ORVAN_GOOGLE_CALENDAR_OAUTH_CLIENT_${part}`]).trim();
  return {
    mode: textOf(env.ORVAN_GOOGLE_OAUTH_MODE).trim().toLowerCase() || 'disabled',
    clientId: setting('ID'),
    clientSecret: setting('SECRET'),
  };
}

/** Whether this installation can use Google's interfaces. A profile may still have them switched off. */
export function hasGoogleApi({ mode, clientId }: GoogleClient): boolean {
  return mode !== 'browser_fallback' && clientId !== '';
}
