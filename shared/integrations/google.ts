// The one Google grant of a profile, as the runtime tells of it.

export const GOOGLE_PERMISSIONS = [
  'calendar',
  'calendar_read',
  'calendar_manage',
  'drive',
  'drive_manage',
  'sheets',
  'gmail',
  'gmail_drafts',
  'gmail_read',
  'gmail_manage',
] as const;

export type GooglePermission = (typeof GOOGLE_PERMISSIONS)[number];
export type GrantedPermissions = { readonly [Permission in GooglePermission]?: boolean };

export type GoogleAuthorizationStatus =
  | 'idle'
  | 'authorizing'
  | 'connected'
  | 'cancelled'
  | 'failed'
  | 'expired'
  | 'needs_reconnect'
  | 'disconnected'
  | 'revoked';

export interface GoogleStatus {
  /** A sign-in can be offered. */
  readonly configured: boolean;
  /** `disabled`, `browser_fallback`, or `oauth` like any other word. */
  readonly mode: string;
  readonly hasGrant: boolean;
  readonly connected: boolean;
  readonly permissions: GrantedPermissions;
  /** What became of the last sign-in, and what it asked for. */
  readonly authorization?: {
    readonly status: GoogleAuthorizationStatus;
    readonly permissions: readonly GooglePermission[];
  };
  readonly environment?: string;
  readonly redirectUri?: string | null;
  readonly email?: string | null;
  readonly scope?: string | null;
  readonly expiresAt?: number | null;
}

export interface GoogleRefusal {
  readonly ok: false;
  readonly reason: string;
  readonly message: string;
}

export type GoogleAuthorizationStart =
  | {
      readonly ok: true;
      readonly authorizationUrl: string;
      readonly permissions: readonly GooglePermission[];
    }
  | (GoogleRefusal & { readonly configured?: false });

/** One of Google's web apps, and whether the agent may read it. */
export interface GoogleSiteContext {
  readonly id: string;
  readonly label: string;
  readonly origin: string;
  /** What to ask for. */
  readonly permissions: readonly GooglePermission[];
  readonly connected: boolean;
  readonly authorizationStatus: GoogleAuthorizationStatus;
}

export function canReadCalendar({ calendar, calendar_read, calendar_manage }: GrantedPermissions): boolean {
  return Boolean(calendar || calendar_read || calendar_manage);
}
