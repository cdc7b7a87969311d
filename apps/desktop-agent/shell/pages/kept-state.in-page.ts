import type { IsolatedEnd } from './isolated-end.in-page.ts';
import type { PageEnd } from './page-end.in-page.ts';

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
    const page = end.pageEnd();
    let text = '';
    const hear = (event: Event) => {
      text = (event as CustomEvent<string>).detail;
    };
    page?.addEventListener('state', hear);
    page?.dispatchEvent(new CustomEvent('state-wanted'));
    page?.removeEventListener('state', hear);
    const holds = (secret: string) => secret !== '' && text.includes(JSON.stringify(secret).slice(1, -1));
    return text.length > MOST_LETTERS || [...secrets.values()].some(holds) ? undefined : text || undefined;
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
    const kept = end.codec.decode(state as string);
    history.replaceState(kept, '');
    // Where only the place in the document has changed its scripts run already, and have heard of one without a state.
    dispatchEvent(new PopStateEvent('popstate', { state: kept }));
  });
  end.send(channel, null);
}

/**
 * Reads the state for the other world. Once that one had asked the engine itself, the page would be told of the state
 * before.
 */
export function readKeptState({ node, codec }: PageEnd): void {
  const PageEvent = CustomEvent;
  const { apply } = Reflect;
  const read = Object.getOwnPropertyDescriptor(History.prototype, 'state')?.get as () => unknown;

  function encoded(): string {
    const state = apply(read, history, []);
    try {
      return state === null ? '' : codec.encode(state);
    } catch {
      return '';
    }
  }
  node.listen('state-wanted', () => void node.dispatch(new PageEvent('state', { detail: encoded() })));
}
