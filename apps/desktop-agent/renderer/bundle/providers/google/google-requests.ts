import { membersOf, textOf } from '#shared/checks.ts';

/** The members of a route's answer. A refusal is thrown in the route's own words, else in the given ones. */
export async function answerOf(request: Promise<{ ok: boolean; json(): Promise<unknown> }>, failure: string) {
  const response = await request;
  const answer = membersOf(await response.json());
  if (response.ok && answer.ok === true) return answer;
  throw new Error(textOf(answer.error || answer.message) || failure);
}

/** Opens Google's consent screen in a tab of its own. */
export async function openAuthorizationTab(url: unknown): Promise<boolean> {
  const opened = await window.orvanBrowser?.openAuthorizationUrl?.(textOf(url)).catch(() => null);
  return opened?.ok === true;
}
