// Whether a profile is offered Google's interfaces at all, and with which OAuth client.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import type { UiPreferenceTexts } from '#shared/app/ui-preferences.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { type GoogleClient, googleClient, hasGoogleApi } from '../../hosted/policy/google-client.ts';

export interface GoogleOAuthConfig extends GoogleClient {
  readonly configured: boolean;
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
  const client = googleClient(env);
  const mode = client.mode === 'disabled' && betaEnabled ? 'oauth' : client.mode;
  const configured = mode !== 'disabled' && hasGoogleApi(client);
  return { ...client, configured, mode, betaEnabled };
}

/**
 * Whether the person has beta features switched on. That is read from the host's file at every use: what a page
 * reports is not believed, and a change counts at once.
 */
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
