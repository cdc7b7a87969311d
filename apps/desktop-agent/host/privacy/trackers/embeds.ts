import { isSameSite, registrableSite } from '#shared/web/registrable-site.ts';
import type { PageView } from '#shell/types/index.ts';

const MOST_EMBEDS = 500;

/** Which open pages of a partition have loaded something from which other sites. */
export interface Embeds {
  note(view: PageView, pageHost: string, host: string): void;
  /** The view has another document. Closed ones go, too. */
  forget(view: PageView): void;
  /** Hosts of the pages that embed a host's site. */
  usersOf(host: string): readonly string[];
}

export function createEmbeds(): Embeds {
  const users = new Map<string, Map<PageView, string>>();
  return Object.freeze({
    note(view, pageHost, host) {
      if (isSameSite(pageHost, host)) return;
      const site = registrableSite(host);
      const known = users.get(site);
      if (known) return void known.set(view, pageHost);
      const [first] = users.keys();
      if (users.size >= MOST_EMBEDS && first !== undefined) users.delete(first);
      users.set(site, new Map([[view, pageHost]]));
    },
    forget(view) {
      for (const [site, views] of users) {
        for (const user of views.keys()) if (user === view || user.state.closed) views.delete(user);
        if (views.size === 0) users.delete(site);
      }
    },
    usersOf: (host) => [...(users.get(registrableSite(host))?.values() ?? [])],
  } satisfies Embeds);
}
