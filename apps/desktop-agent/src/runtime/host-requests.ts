import type { DefaultBrowserStatus } from '#shared/processes/messages.ts';
import type { HostLink } from './host-link.ts';

/** Facts and effects that belong to the host alone. */
export interface HostRequests {
  /** Has the host switch its windows and stores to the profile. */
  activateDesktopProfile(profileId: string): Promise<{ ok: true; source?: 'standalone' }>;
  /** Signs the built-in browser in to the account pages. */
  setHostedAccountSession(
    url: string,
    session: { token: string; expiresIn: number },
  ): Promise<{ ok: true; source?: 'standalone' }>;
  /** Null when it cannot be known. */
  readNativeDefaultBrowserStatus(timeoutMs?: number): Promise<DefaultBrowserStatus | null>;
  /**
   * Null when it cannot be known, which is not the same as offline. Never settles once the host is gone: this process ends
   * then, and whoever looks for the cause of a broken connection must not keep what they would take for it.
   */
  readNativeNetworkStatus(timeoutMs?: number): Promise<boolean | null>;
}

const STANDALONE = Object.freeze({ ok: true, source: 'standalone' } as const);
const EFFECT_TIMEOUT_MS = 10_000;

export function createHostRequests(host: HostLink, embedded: boolean): HostRequests {
  const standalone = !embedded || !host.present;

  return Object.freeze({
    async activateDesktopProfile(profileId) {
      if (standalone) return STANDALONE;
      const answer = await host.request('orvan-profile:activate', { profileId }, EFFECT_TIMEOUT_MS);
      return accepted(answer, {
        refused: 'The desktop account profile could not be activated.',
        late: 'The desktop account profile did not activate in time.',
      });
    },

    async setHostedAccountSession(url, { token, expiresIn }) {
      if (standalone) return STANDALONE;
      const fields = { url, token, expiresIn };
      const answer = await host.request('orvan-browser:set-hosted-session', fields, EFFECT_TIMEOUT_MS);
      return accepted(answer, {
        refused: 'Could not start the account session.',
        late: 'The account session did not start in time.',
      });
    },

    async readNativeDefaultBrowserStatus(timeoutMs = 5000) {
      if (!host.connected) return null;
      const answer = await host.request('orvan-default-browser:read-status', {}, timeoutMs).catch(() => null);
      return answer?.status ?? null;
    },

    async readNativeNetworkStatus(timeoutMs = 1000) {
      if (!host.present) return null;
      const answer = await host
        .request('orvan-network:status', {}, timeoutMs)
        .catch(() => 'unheard' as const);
      // Sending fails before the channel tells that the host is gone.
      if (answer === 'unheard' || !host.connected) return new Promise(() => {});
      return typeof answer?.online === 'boolean' ? answer.online : null;
    },
  } satisfies HostRequests);
}

function accepted<Answer extends { ok: true } | { ok: false; error: string }>(
  answer: Answer | null,
  failures: { refused: string; late: string },
): Extract<Answer, { ok: true }> {
  if (!answer) throw new Error(failures.late);
  if (!isAccepted(answer)) throw new Error(('error' in answer && answer.error) || failures.refused);
  return answer;
}

function isAccepted<Answer extends { ok: boolean }>(answer: Answer): answer is Extract<Answer, { ok: true }> {
  return answer.ok === true;
}
