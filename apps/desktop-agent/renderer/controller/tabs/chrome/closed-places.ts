import * as v from 'valibot';

const MOST_REMEMBERED = 60;

/** The window's key, the tab's id and its place in the window's strip. */
const Places = v.array(v.strictTuple([v.string(), v.string(), v.number()]));

/** Where the closed tabs stood, also those from before the application's start. */
export function createClosedPlaces() {
  let ownKey = '';
  const read = () => {
    try {
      return v.parse(
        Places,
        JSON.parse(window.OrvanPreferenceStorage.getUiPreference('closedPlaces') || '[]'),
      );
    } catch {
      return [];
    }
  };
  const write = (places: v.InferOutput<typeof Places>) =>
    window.OrvanPreferenceStorage.setUiPreference(
      'closedPlaces',
      JSON.stringify(places.slice(0, MOST_REMEMBERED)),
    );

  return Object.freeze({
    /**
     * Takes over the places that an earlier window has left. The first one has another key after each start,
     * and takes over what is no other window's.
     */
    beginIn(window: {
      readonly ownKey: string;
      readonly takesAll: boolean;
      readonly otherWindows: readonly string[];
    }) {
      ownKey = window.ownKey;
      const places = read();
      const isLeft = (key: string) => window.takesAll && key !== ownKey && !window.otherWindows.includes(key);
      if (places.some(([key]) => isLeft(key)))
        write(places.map(([key, id, place]) => [isLeft(key) ? ownKey : key, id, place]));
    },
    remember(ids: readonly string[], place: number) {
      const own = [...new Set(ids)].map((id): [string, string, number] => [ownKey, id, place]);
      write([...own, ...read().filter(([, id]) => !ids.includes(id))]);
    },
    /** The place that a closed tab had. Undefined for one that was closed in another window. */
    of: (tabId: string | undefined) => read().find(([key, id]) => key === ownKey && id === tabId)?.[2],
  });
}
