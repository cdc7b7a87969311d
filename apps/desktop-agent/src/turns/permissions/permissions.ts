import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isOneOf, membersOf } from '#shared/checks.ts';
import type { PermissionRequest } from '#shared/turns/execution.ts';
import {
  type AnalyticsConsentSettings,
  type PermissionGrant,
  type PermissionSettings,
  RETENTION_DAYS,
} from '#shared/turns/permissions.ts';
import { currentExecution } from '../../execution/scope.ts';
import { invalidRequest } from '../../runtime/request-errors.ts';
import { buildPermissionKey } from './permission-key.ts';
import { normalizePermissionSettings } from './permission-settings.ts';
import { permissionCanBeRemembered } from './rememberable.ts';

/** What the user allowed, asked by every step that writes, sends or reads private data before it runs. */
export interface Permissions {
  /** Whether the user allows this step. Leave for one use is used up by asking. */
  hasPermissionGrant(permission: PermissionRequest): Promise<boolean>;
  /** Remembers the leave, or keeps it for one use. */
  grantPermission(
    permission: PermissionRequest,
    options?: { consumeOnUse?: boolean; expiresAt?: string },
  ): Promise<PermissionGrant>;
  /** Newest first. */
  listPermissionGrants(): Promise<PermissionGrant[]>;
  getPermissionSettings(): Promise<PermissionSettings>;
  /** Changes for how long leave is remembered. What was given earlier keeps its own time. */
  updatePermissionSettings(input: { retentionDays?: unknown }): Promise<PermissionSettings>;
  updateAnalyticsConsent(granted: unknown): Promise<AnalyticsConsentSettings>;
}

interface PermissionDocument {
  settings: PermissionSettings;
  grants: Record<string, PermissionGrant>;
}

const DAY_MS = 86_400_000;

const store: VersionedStoreOptions<PermissionDocument> = {
  holds: 'permissions',
  version: 5,
  createDefault: () => ({ settings: normalizePermissionSettings(null), grants: {} }),
  migrate: ({ settings, grants }) => ({
    settings: normalizePermissionSettings(settings),
    grants: membersOf(grants),
  }),
};

export function createPermissions(rootDir: string, now: () => number = Date.now): Permissions {
  const file = join(rootDir, 'data', 'permissions.local.json');
  const timestamp = (time = now()) => new Date(time).toISOString();
  const isExpired = ({ expiresAt }: PermissionGrant) => Date.parse(expiresAt) < now();

  /**
   * What was allowed for one use. Leave for that serves the step that was approved. Whoever asks after the
   * process has ended is another one.
   */
  const givenForOneUse = new Set<string>();

  async function hasPermissionGrant(permission: PermissionRequest): Promise<boolean> {
    const { risk, label, domain } = permission;
    const key = buildPermissionKey(permission);
    let isGranted = false;
    await updateVersionedStore(file, store, ({ settings, grants }) => {
      const { [key]: grant, ...others } = grants;
      const isForThis = !grant?.consumeOnUse || givenForOneUse.has(key);
      isGranted = grant !== undefined && !isExpired(grant) && isForThis;
      return { settings, grants: isGranted && !grant?.consumeOnUse ? grants : others };
    });
    // What was allowed for good is done without asking, so nothing else would know of it after a crash.
    if (isGranted && risk !== 'read_only')
      await currentExecution()?.beginDeed({ what: label, where: domain, toWhom: [] });
    return isGranted;
  }

  async function grantPermission(
    permission: PermissionRequest,
    { consumeOnUse = false, expiresAt }: { consumeOnUse?: boolean; expiresAt?: string } = {},
  ): Promise<PermissionGrant> {
    if (!consumeOnUse && !permissionCanBeRemembered(permission)) {
      throw new Error('This action requires fresh approval each time.');
    }
    const { action, risk, domain, scope, label } = permission;
    const key = buildPermissionKey(permission);
    if (consumeOnUse) givenForOneUse.add(key);
    const grantedAt = now();
    const created = (retentionDays: number): PermissionGrant => ({
      key,
      action,
      risk,
      domain: domain || 'local',
      scope: scope || 'unscoped',
      label: label || action,
      grantedAt: timestamp(grantedAt),
      expiresAt: expiresAt ?? timestamp(grantedAt + retentionDays * DAY_MS),
      consumeOnUse,
    });
    const { grants } = await updateVersionedStore(file, store, (document) => ({
      settings: document.settings,
      grants: { ...document.grants, [key]: created(document.settings.retentionDays) },
    }));
    return grants[key] as PermissionGrant;
  }

  async function listPermissionGrants(): Promise<PermissionGrant[]> {
    const { grants } = await readVersionedStore(file, store);
    return Object.values(grants)
      .filter((grant) => !isExpired(grant))
      .sort((one, other) => (one.grantedAt < other.grantedAt ? 1 : -1));
  }

  async function changeSettings(changes: Partial<PermissionSettings>): Promise<PermissionSettings> {
    const changed = await updateVersionedStore(file, store, ({ settings, grants }) => ({
      settings: { ...settings, ...changes },
      grants,
    }));
    return changed.settings;
  }

  return Object.freeze({
    hasPermissionGrant,
    grantPermission,
    listPermissionGrants,
    getPermissionSettings: async () => (await readVersionedStore(file, store)).settings,
    async updatePermissionSettings(input) {
      const retentionDays = Number(input.retentionDays);
      if (!isOneOf(retentionDays, RETENTION_DAYS)) {
        throw invalidRequest('Permission retention must be 1, 30, 90, or 365 days.');
      }
      return changeSettings({ retentionDays });
    },
    async updateAnalyticsConsent(granted) {
      if (typeof granted !== 'boolean') {
        throw invalidRequest('Analytics consent must be explicitly granted or denied.');
      }
      const { analyticsConsent, analyticsConsentUpdatedAt } = await changeSettings({
        analyticsConsent: granted ? 'granted' : 'denied',
        analyticsConsentUpdatedAt: timestamp(),
      });
      return { analyticsConsent, analyticsConsentUpdatedAt };
    },
  } satisfies Permissions);
}
