// Whether a profile is offered Google's interfaces at all, and with which OAuth client.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import type { UiPreferenceTexts } from '#shared/app/ui-preferences.ts';
import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { Reason } from '#shared/turns/reasons.ts';

export interface GoogleOAuthConfig {
  readonly configured: boolean;
  readonly mode: string;
  readonly clientId: string;
  /** Never leaves the runtime but for Google. */
  readonly clientSecret: string;
  readonly betaEnabled: boolean;
}

/** What comes of preparing a write with the grant. There is a plan only when nothing stands in its way. */
export interface ApiPreparationResult {
  /** False, with `fallback`, where the work has to be done in the browser. */
  readonly available: boolean;
  readonly fallback?: boolean;
  readonly valid?: boolean;
  readonly needsLogin?: boolean;
  readonly authorizationUrl?: string | null;
  readonly reason?: Reason;
  readonly message?: string;
  readonly plan?: JsonRecord;
}

export const GOOGLE_WORKSPACE_DISABLED = Object.freeze({
  available: true,
  ok: false,
  valid: false,
  routeUnavailable: true,
  reason: 'google_workspace_apis_disabled',
  message:
    'Google account integrations are currently unavailable. You can still open Google websites in the browser.',
} as const);

export const GOOGLE_CALENDAR_NOT_CONFIGURED = Object.freeze({
  ok: false,
  reason: 'google_calendar_oauth_not_configured',
  message: 'Google Calendar API access is not configured in this build.',
} as const);

export function googleCalendarOAuthConfig(env: EnvironmentVariables, rootDir: string): GoogleOAuthConfig {
  const betaEnabled = googleWorkspaceBetaEnabled(rootDir);
  const set = modeOf(env);
  const mode = set === 'disabled' && betaEnabled ? 'oauth' : set;
  const configured = mode !== 'disabled' && hasGoogleApi(env);
  return {
    ...{ configured, mode, betaEnabled },
    clientId: clientSetting(env, 'ID'),
    clientSecret: clientSetting(env, 'SECRET'),
  };
}

/** Whether this installation can use Google's interfaces. A profile may still have them switched off. */
export function hasGoogleApi(env: EnvironmentVariables): boolean {
  return modeOf(env) !== 'browser_fallback' && clientSetting(env, 'ID') !== '';
}

const modeOf = (env: EnvironmentVariables) =>
  textOf(env.ORVAN_GOOGLE_OAUTH_MODE).trim().toLowerCase() || 'disabled';

const clientSetting = (env: EnvironmentVariables, part: 'ID' | 'SECRET') =>
  textOf(env[`ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_${part}`]).trim() ||
  textOf(env[`ORVAN_GOOGLE_CALENDAR_OAUTH_CLIENT_${part}`]).trim();

/** Read from the host's file at every use: what a page reports is not believed, and a change counts at once. */
function googleWorkspaceBetaEnabled(rootDir: string): boolean {
  try {
    const { version, values } = JSON.parse(
      readFileSync(join(rootDir, 'data', 'ui-preferences.json'), 'utf8'),
    );
    return version === 1 && membersOf<UiPreferenceTexts>(values).betaFeaturesEnabled !== 'false';
  } catch (error) {
    return errorCode(error) === 'ENOENT';
  }
}

export function googleCalendarRedirectUri({ origin }: { readonly origin: string }): string {
  return `${origin}/api/connections/google-calendar/callback`;
}
