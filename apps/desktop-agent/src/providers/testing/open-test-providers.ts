import { publicMcpFetch } from '#common/network/public-fetch.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { Interference } from '../../../../../services/hosted/interference.ts';
import { ensureHostedAccess } from '../../hosted/access/ensure-hosted-access.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';
import { openTestInternet } from './test-internet.ts';

/** The runtime with an account and the signed policy, on an internet of the test's own. */
export async function openTestProviders(policy?: JsonRecord) {
  const internet = await openTestInternet();
  const runtime = await openTestRuntime();
  runtime.service.areas.providers.reachInternetWith(publicMcpFetch);
  if (policy) runtime.service.publish({ policy });
  await ensureHostedAccess(runtime.services.hostedServices, { interactive: true });
  return {
    ...runtime,
    internet,
    providers: runtime.services.areas.providers,
    /** The browser comes back from a sign-in. */
    comeBack: ({ pathname, search }: URL) => runtime.get(pathname + search),
  };
}

/** For `service.interfere`: changes a copy of what the service answered. */
export function changeBody(change: (body: JsonRecord) => unknown): Interference {
  return {
    reply(answered) {
      const body = membersOf(structuredClone(answered.body));
      change(body);
      return { ...answered, body };
    },
  };
}
