import type { BrowserEvents, BrowserHappenings } from '../../../contracts/tabs/pages/operations.ts';

type Listeners = { [Name in keyof BrowserHappenings]?: Set<(...told: BrowserHappenings[Name]) => void> };

/** The list through which other areas follow the browser. One that fails stops neither the rest nor the browsing. */
export function createBrowserEvents(): BrowserEvents {
  const listeners: Listeners = {};

  return Object.freeze<BrowserEvents>({
    on(name, listener) {
      const listening = listeners[name] ?? new Set<typeof listener>();
      Object.assign(listeners, { [name]: listening.add(listener) });
      return () => void listening.delete(listener);
    },
    tell(name, ...told) {
      for (const listener of [...(listeners[name] ?? [])]) {
        try {
          listener(...told);
        } catch (failure) {
          reportError(failure);
        }
      }
    },
  });
}
