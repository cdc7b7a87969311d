import { errorMessage } from '#shared/coded-error.ts';
import type { RuntimeRequest } from '#shared/processes/messages.ts';
import type { Partition } from '#shell/types/index.ts';
import type { HostAnswers } from './handle-runtime-message.ts';

const ACCOUNT_SESSION_COOKIE = 'orvanta_web_session';
const YEAR_SECONDS = 31_536_000;

/** What the runtime may do with the cookies of the person's own pages. */
export function createBrowserSessionAnswers(options: {
  /** Where the active profile's pages keep their cookies. */
  readonly partition: () => Partition;
  /** The account pages; read afresh, for a build's settings may change under it. */
  readonly accountUrl: () => string | undefined;
}) {
  const { partition, accountUrl } = options;

  async function signIn(request: RuntimeRequest<'orvan-browser:set-hosted-session'>): Promise<void> {
    const { origin, hostname, protocol } = new URL(request.url);
    if (!/^https?:$/.test(protocol) || origin !== URL.parse(accountUrl() ?? '')?.origin) {
      throw new Error('The account details address is unavailable in this build.');
    }
    const value = String(request.token ?? '');
    if (!value) throw new Error('The account session is unavailable.');
    const lifetime = Math.min(Math.max(Number(request.expiresIn) || 0, 1), YEAR_SECONDS);
    await partition().cookies.set({
      url: origin,
      name: ACCOUNT_SESSION_COOKIE,
      value,
      domain: hostname,
      path: '/',
      secure: protocol === 'https:',
      httpOnly: true,
      sameSite: 'lax',
      expires: Math.floor(Date.now() / 1000) + lifetime,
    });
  }

  return Object.freeze({
    async 'orvan-browser:set-hosted-session'(request) {
      try {
        await signIn(request);
        return { ok: true };
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },

    /** Names and domains alone: they tell which Google services the person is signed in to. */
    async 'orvan-browser:get-google-session-cookies'() {
      try {
        const cookies = await partition().cookies.get();
        return { cookies: cookies.map(({ domain, name }) => ({ domain, name })) };
      } catch (error) {
        return { error: errorMessage(error) };
      }
    },
  } satisfies Partial<HostAnswers>);
}
