import type { IsolatedEnd } from './isolated-end.in-page.ts';

/** What a page keeps with a place in its history, by `pushState` and `replaceState`. */
export interface KeptState {
  /** The document's address there. */
  readonly url: string;
  /** Among the places that the document knows of. */
  readonly place: number;
  /** The place has just been made, and all that came after it are gone. */
  readonly isNew: boolean;
  /** Encoded. Missing also for what can't be kept. */
  readonly state?: string | undefined;
}

interface PlaceEvent extends Event {
  readonly navigationType: string | null;
}
interface Places extends EventTarget {
  readonly currentEntry: { readonly index: number } | null;
}

/**
 * Tells what the engine hands out to nobody, and puts it back into a document that has lost it. Null is told of a new
 * document. What holds a secret that was typed here stays in the page.
 */
export function tellKeptState(
  end: IsolatedEnd,
  channel: string,
  isSecretField: (field: Element) => boolean,
): void {
  const MOST_LETTERS = 100_000;
  const places = (window as { navigation?: Places }).navigation;
  if (!end.mainFrame || !places) return;
  const secrets = new Map<Element, string>();

  function encodedState(): string | undefined {
    if (history.state === null) return undefined;
    try {
      const text = end.codec.encode(history.state);
      const holds = (secret: string) => secret !== '' && text.includes(JSON.stringify(secret).slice(1, -1));
      return text.length > MOST_LETTERS || [...secrets.values()].some(holds) ? undefined : text;
    } catch {
      return undefined;
    }
  }

  end.listen(
    'input',
    (event) => {
      const [field] = event.composedPath();
      if (field instanceof HTMLInputElement && isSecretField(field)) secrets.set(field, field.value);
    },
    true,
  );
  places.addEventListener('currententrychange', (event) => {
    const kept: KeptState = {
      url: location.href,
      place: places.currentEntry?.index ?? 0,
      isNew: (event as PlaceEvent).navigationType === 'push',
      state: encodedState(),
    };
    end.send(channel, kept);
  });
  end.on(channel, (url, state) => {
    if (location.href !== url) return;
    history.replaceState(end.codec.decode(state as string), '');
    // Where only the place in the document has changed its scripts run already, and have heard of one without a state.
    dispatchEvent(new PopStateEvent('popstate', { state: history.state }));
  });
  end.send(channel, null);
}
