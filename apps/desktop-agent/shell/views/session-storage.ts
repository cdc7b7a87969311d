import type { EngineSession } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import { WORLD } from '../pages/page-program.ts';

/** What a site keeps for one tab alone, such as a sign-in. The engine drops it together with the view. */
export interface SessionStorage {
  readonly origin: string;
  readonly items: readonly (readonly [key: string, value: string])[];
}

/** Runs in the page. */
export function readSessionStorage(): SessionStorage {
  return { origin: location.origin, items: Object.entries(sessionStorage) };
}

/** Documents that begin while `load` runs find it there before any script of their own runs. */
export async function loadWithSessionStorage(
  session: EngineSession,
  storage: SessionStorage | undefined,
  load: () => Promise<unknown>,
): Promise<void> {
  if (!storage || storage.items.length === 0) {
    await load();
    return;
  }
  const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `(${fillSessionStorage})(${JSON.stringify(storage)})`,
    worldName: WORLD,
  });
  await load().finally(() =>
    session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }).catch(ignoreGone),
  );
}

function fillSessionStorage({ origin, items }: SessionStorage): void {
  // The page may have gone on with it already.
  if (location.origin !== origin || sessionStorage.length > 0) return;
  for (const [key, value] of items) sessionStorage.setItem(key, value);
}
