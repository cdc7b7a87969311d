// Which of Google's scopes stands behind each permission, and how a task asks for one.

import { isOneOf, textOf } from '#shared/checks.ts';
import {
  GOOGLE_PERMISSIONS,
  type GooglePermission,
  type GrantedPermissions,
} from '#shared/integrations/google.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { GOOGLE } from './addresses.ts';

interface Access {
  readonly scope: string;
  readonly label?: string;
  /** The broader permissions that include it. */
  readonly within?: readonly GooglePermission[];
}

const ACCESS: Readonly<Record<GooglePermission, Access>> = {
  calendar: {
    scope: 'calendar.events',
    label: 'create and update Calendar events',
    within: ['calendar_manage'],
  },
  calendar_read: { scope: 'calendar.readonly', label: 'read Calendar events', within: ['calendar_manage'] },
  calendar_manage: { scope: 'calendar', label: 'manage Calendar events' },
  drive: { scope: 'drive.readonly', label: 'read Drive files', within: ['drive_manage'] },
  drive_manage: { scope: 'drive', label: 'manage Drive files' },
  sheets: { scope: 'spreadsheets.readonly' },
  gmail: { scope: 'gmail.send', label: 'send Gmail messages', within: ['gmail_manage', 'gmail_drafts'] },
  gmail_drafts: { scope: 'gmail.compose', label: 'create Gmail drafts', within: ['gmail_manage'] },
  gmail_read: { scope: 'gmail.readonly', label: 'read Gmail messages', within: ['gmail_manage'] },
  gmail_manage: { scope: 'gmail.modify', label: 'organize Gmail messages and labels' },
};

const GOOGLE_IDENTITY_SCOPES = ['openid', 'email'];

/** What holds scopes: the stored grant, or nothing. */
type Grant = { readonly scope: string | null } | null;

const scopeOf = (permission: GooglePermission) => GOOGLE.scopes + ACCESS[permission].scope;
const scopesOf = (grant: Grant) => grant?.scope?.match(/\S+/g) ?? ([] as string[]);

export function googleWorkspaceGrantedPermissions(grant: Grant): GrantedPermissions {
  return Object.fromEntries(GOOGLE_PERMISSIONS.map((id) => [id, googleWorkspaceHasPermissions(grant, [id])]));
}

export function googleWorkspaceHasPermissions(
  grant: Grant,
  permissions: readonly GooglePermission[],
): boolean {
  const scopes = scopesOf(grant);
  // The first grants were Calendar's alone, and were saved without their scope.
  if (grant && scopes.length === 0) scopes.push(scopeOf('calendar'));
  return permissions.every((id) =>
    [id, ...(ACCESS[id].within ?? [])].some((one) => scopes.includes(scopeOf(one))),
  );
}

export function normalizeGoogleWorkspacePermissions(value: unknown): GooglePermission[] {
  if (!Array.isArray(value)) return ['calendar'];
  const names = new Set(value.map((name) => textOf(name).trim().toLowerCase()));
  return [...names].filter((name) => isOneOf(name, GOOGLE_PERMISSIONS));
}

/** The scopes that a sign-in asks for. It never narrows what was granted before. */
export function googleWorkspaceScope(permissions: readonly GooglePermission[], previous: Grant): string {
  const known = GOOGLE_PERMISSIONS.map(scopeOf);
  const kept = scopesOf(previous).filter((scope) => known.includes(scope));
  return [...new Set([...GOOGLE_IDENTITY_SCOPES, ...kept, ...permissions.map(scopeOf)])].join(' ');
}

/** What a task says when it lacks a permission. */
export function googleWorkspaceAccessRequest(
  action: ActionName,
  service: string,
  permissions: readonly string[],
  authorizationUrl: string | null = null,
): TaskExecution {
  const labels = normalizeGoogleWorkspacePermissions(permissions).flatMap((id) => ACCESS[id].label ?? []);
  const needed = labels.join(' and ') || `access ${service}`;
  return {
    ok: false,
    action,
    presentation: 'conversation',
    reason: 'google_workspace_login_required',
    needsUserInput: true,
    needsLogin: true,
    externalLogin: true,
    loginService: service,
    requiredPermissions: [...permissions],
    url: authorizationUrl,
    message: `I need permission to ${needed} for this request. Grant access below, and I’ll continue once it’s connected. No changes were made.`,
  };
}
