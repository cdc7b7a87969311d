import type { SessionStorage } from '../types/index.ts';
import { callUntil } from './first-calls.ts';
import type { LiveView } from './live-view.ts';

/** What a page keeps for its tab. Undefined when that is more than so many letters. */
export async function readSessionStorage(
  { frames }: LiveView,
  mostLetters: number,
): Promise<SessionStorage | undefined> {
  return (await frames.main.call(readStorage, [mostLetters])) ?? undefined;
}

/** The first documents of its site find it there before any script of their own runs. */
export async function returnSessionStorage(live: LiveView, storage: SessionStorage): Promise<void> {
  if (storage.items.length === 0) return;
  await callUntil(live, (url) => URL.parse(url)?.origin === storage.origin, fillStorage, [storage]);
}

/** What the page keeps for its tab, or null when that is too much. This and what follows run in the page. */
function readStorage(mostLetters: number): SessionStorage | null {
  const items = Object.entries(sessionStorage);
  const letters = items.reduce((sum, [key, value]) => sum + key.length + value.length, 0);
  return letters > mostLetters ? null : { origin: location.origin, items };
}

function fillStorage({ origin, items }: SessionStorage): void {
  // The page may have gone on with it already. What it has in another site's page is kept apart.
  if (window !== window.top || location.origin !== origin || sessionStorage.length > 0) return;
  for (const [key, value] of items) sessionStorage.setItem(key, value);
}
