// Safari's files may be read only by the process in which the person chose their folder: the host.
import type { SafariData, SafariReply, SafariStatus } from '#shared/browser-import/contract.ts';
import { isRecord } from '#shared/checks.ts';
import type { HostLink } from '../runtime/host-link.ts';

export interface SafariSource {
  /** The one profile that Safari shows, whether or not it may be read yet. */
  profile(): Promise<SafariProfile>;
  /** What it gives was sent by another process, so its members are still to be checked. */
  read(options: { limit: number; includeOpenTabs: boolean }): Promise<SafariReply<SafariData>>;
}

export interface SafariProfile {
  readonly id: string;
  readonly name: string;
  readonly displayName: string;
  readonly email: string;
  readonly nameEmailMatched: boolean;
  readonly hasBookmarks: boolean;
  readonly hasHistory: boolean;
  readonly accessRequired: 'safari_folder' | null;
}

const STATUS_TIMEOUT_MS = 30_000;

const UNAVAILABLE = Object.freeze({
  ok: false,
  reason: 'native_unavailable',
  message: 'Safari folder access is unavailable. Try again in the desktop app.',
} as const);

export function createSafariSourceClient(host: HostLink, profileRoot: string): SafariSource {
  async function ask<Answer>(
    fields: { action: 'status' | 'read'; includeOpenTabs: boolean; limit?: number },
    timeoutMs?: number,
  ): Promise<SafariReply<Answer>> {
    if (!host.connected) return UNAVAILABLE;
    const reply = await host
      .request('orvan-safari-import:request', { profileRoot, ...fields }, timeoutMs)
      .catch(() => null);
    return isRecord(reply?.result) ? (reply.result as unknown as SafariReply<Answer>) : UNAVAILABLE;
  }

  return Object.freeze({
    async profile() {
      const status = await ask<SafariStatus>({ action: 'status', includeOpenTabs: false }, STATUS_TIMEOUT_MS);
      return {
        id: 'Default',
        name: 'Default',
        displayName: '',
        email: '',
        nameEmailMatched: false,
        hasBookmarks: status.ok && status.hasBookmarks === true,
        hasHistory: status.ok && status.hasHistory === true,
        accessRequired: status.ok ? null : 'safari_folder',
      };
    },
    // Large files take their time, and the host always answers or goes.
    read: (options) => ask<SafariData>({ action: 'read', ...options }),
  } satisfies SafariSource);
}
