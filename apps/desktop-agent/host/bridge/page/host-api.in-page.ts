import type { HostMethodRow, Taken } from '#shared/bridge/host-methods.ts';
import type { PageConnection } from '#shell/types/index.ts';
import type { BridgeCalls } from './bridge-calls.in-page.ts';
import type { BridgeEvents } from './bridge-events.in-page.ts';

export interface HostApiTables {
  /** As the host reports it: "darwin", "win32", "linux". */
  readonly platform: string;
  /** The methods that the host answers. Pages look whether a function is there before they offer what it does. */
  readonly methods: Readonly<Record<string, HostMethodRow>>;
  readonly events: readonly string[];
}

/**
 * The host as pages see it: a function for each of its methods and an `on…` for each of its events. What callers
 * leave out or get wrong is put right here, so that the host's operations can count on what they get.
 *
 * Runs in UI pages as source text: self-contained.
 */
export function createHostApi(
  connection: PageConnection,
  calls: BridgeCalls,
  events: BridgeEvents,
  tables: HostApiTables,
): Readonly<Record<string, unknown>> {
  type Operation = (...given: unknown[]) => unknown;

  const object = (value: unknown): object => (typeof value === 'object' && value !== null ? value : {});

  const take: Readonly<Record<Taken, (value: unknown) => unknown>> = {
    asIs: (value) => value,
    ifGiven: (value) => value,
    text: (value) => (value ? String(value) : ''),
    textOrDefault: (value) => String(value || 'default'),
    textOrSummary: (value) => String(value || 'summary'),
    number: Number,
    flag: (value) => value === true,
    unlessFalse: (value) => value !== false,
    list: (value) => (Array.isArray(value) ? value : []),
    object,
    options: (value) => value || {},
    orNull: (value) => value || null,
    bytes: (value) => (value instanceof Uint8Array ? value : new Uint8Array()),
    picture: pictureBytes,
    epochs,
    importContext: (value) => (value === 'onboarding' ? 'onboarding' : 'preferences'),
    importBrowser: (value) => (value === undefined ? 'chrome' : String(value)),
  };

  /** The bytes of a picture in a data URL. Written as text, a large one would be more than the bridge takes. */
  function pictureBytes(dataUrl: unknown): Uint8Array {
    const [type = '', base64 = ''] = String(dataUrl).split(';base64,', 2);
    if (!/^data:image\/(png|jpeg|webp)$/i.test(type)) return new Uint8Array();
    try {
      const binary = atob(base64);
      const bytes = new Uint8Array(binary.length);
      for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
      return bytes;
    } catch {
      return new Uint8Array();
    }
  }

  function epochs(value: unknown): Record<string, number> {
    const given = Object.entries(object(value));
    return Object.fromEntries(
      given.filter(
        ([name, epoch]) => ['draftEpoch', 'expectedEpoch'].includes(name) && Number.isInteger(epoch),
      ),
    );
  }

  /** The arguments that the host is sent. Whatever else a page passes stays behind. */
  function argumentsOf({ takes = [], asRecord }: HostMethodRow, given: readonly unknown[]): unknown[] {
    const taken = takes.flatMap((kind, index) =>
      kind === 'ifGiven' && !given[index] ? [] : [take[kind](given[index])],
    );
    return asRecord ? [Object.fromEntries(asRecord.map((name, index) => [name, taken[index]]))] : taken;
  }

  function operationOf(method: string, row: HostMethodRow): Operation {
    return row.synchronous
      ? (...given) => connection.ask(row.channel, ...argumentsOf(row, given))
      : (...given) => calls.sendCall('orvanBrowser', method, argumentsOf(row, given));
  }

  /**
   * Reads all preferences when a page asks for a second one. A page that starts reads some twenty
   * preferences, and waits for each answer: the second one brings all.
   */
  function readingAllPreferences(operations: Readonly<Record<string, Operation>>): Record<string, Operation> {
    const { getUiPreference, getUiPreferences, setUiPreference } = operations;
    if (!getUiPreference || !getUiPreferences || !setUiPreference) return {};
    let hasRead = false;
    let allRead: ReadonlyMap<string, unknown> | undefined;

    return {
      getUiPreference(key) {
        if (hasRead) {
          allRead ??= new Map(Object.entries(object(getUiPreferences())));
          return allRead.get(String(key)) ?? null;
        }
        hasRead = true;
        // As soon as anything else can happen, they may be out of date.
        queueMicrotask(() => {
          hasRead = false;
          allRead = undefined;
        });
        return getUiPreference(key);
      },
      setUiPreference(key, value) {
        allRead = undefined;
        return setUiPreference(key, value);
      },
    };
  }

  function subscriptions(): Record<string, unknown> {
    return Object.fromEntries(
      tables.events.map((event) => [
        `on${event.charAt(0).toUpperCase()}${event.slice(1)}`,
        (listener: unknown) => events.onBridgeEvent(event, listener),
      ]),
    );
  }

  const operations = Object.fromEntries(
    Object.entries(tables.methods).map(([method, row]) => [method, operationOf(method, row)]),
  );
  return Object.freeze({
    platform: tables.platform,
    ...operations,
    ...readingAllPreferences(operations),
    ...subscriptions(),
  });
}
