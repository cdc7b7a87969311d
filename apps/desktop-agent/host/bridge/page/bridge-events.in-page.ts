import type { BridgeEventMessage } from '#shared/bridge/protocol.ts';
import type { PageConnection } from '#shell/types/index.ts';

export type Listener = (payload?: unknown) => void;

export interface BridgeEvents {
  /** Returns the function that ends the subscription. */
  onBridgeEvent(name: string, listener: unknown): () => void;
}

/**
 * Turns the one channel of pushed events into a subscription for each of them. What can arrive before the UI's
 * scripts are up (links that started the application, the theme) waits for its first listener.
 *
 * Runs in UI pages as source text: self-contained.
 */
export function createBridgeEvents(connection: PageConnection, channel: string): BridgeEvents {
  interface Rule {
    /** What listeners get; a payload it has no value for is dropped. */
    readonly read?: (payload: unknown) => unknown;
    /** Whether and how much to keep while nobody listens. */
    readonly hold?: { readonly keep: 'all' | 'latest'; readonly when?: (payload: unknown) => boolean };
    /** Listeners get no argument. */
    readonly bare?: true;
  }

  const bare: Rule = { bare: true };
  const everyOne = { keep: 'all' } as const;
  const rules: Readonly<Record<string, Rule>> = {
    // The window may have been opened for it.
    openVoiceSettings: { bare: true, hold: { keep: 'latest' } },
    newTab: bare,
    newIncognitoTab: bare,
    newTask: bare,
    newPrivateTask: bare,
    composerVoiceMode: bare,
    exitFullscreen: bare,
    openHome: { bare: true, hold: { keep: 'latest' } },
    openExternalUrl: { hold: everyOne, read: openableUrl },
    openWorkflowDeepLink: { hold: everyOne, read: idField('slug', /^[a-z0-9]+(-[a-z0-9]+)*$/) },
    openAgentDeepLink: {
      hold: everyOne,
      read: idField(
        'id',
        /^((orvanta|community)\.[a-z0-9][a-z0-9._-]{0,149}|admin\.[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12})$/,
      ),
    },
    openReferralDeepLink: { hold: everyOne, read: idField('code', /^[A-Za-z0-9_-]{12}$/) },
    notificationPermissionRequest: { hold: everyOne },
    themeChanged: { hold: { keep: 'latest', when: isTheme } },
  };

  const listeners = new Map<string, Set<Listener>>();
  const held = new Map<string, unknown[]>();

  function receive(message: unknown): void {
    if (!isEventMessage(message)) return;
    const { event, payload } = message;
    const rule = ruleOf(event);
    const value = rule.read ? rule.read(payload) : payload;
    if (rule.read && value === undefined) return;
    const present = [...(listeners.get(event) ?? [])];
    if (present.length === 0) hold(event, rule, value);
    for (const listener of present) tell(listener, rule, value);
  }

  function hold(event: string, { hold }: Rule, value: unknown): void {
    if (!hold || hold.when?.(value) === false) return;
    held.set(event, hold.keep === 'all' ? [...(held.get(event) ?? []), value] : [value]);
  }

  function onBridgeEvent(name: string, listener: unknown): () => void {
    if (!isListener(listener)) return () => {};
    const subscribed = listeners.get(name) ?? new Set();
    listeners.set(name, subscribed.add(listener));
    const waiting = held.get(name) ?? [];
    held.delete(name);
    for (const value of waiting) tell(listener, ruleOf(name), value);
    return () => void subscribed.delete(listener);
  }

  function tell(listener: Listener, rule: Rule, value: unknown): void {
    try {
      if (rule.bare) listener();
      else listener(value);
    } catch (error) {
      // The page hears of it, the other listeners don't.
      queueMicrotask(() => {
        throw error;
      });
    }
  }

  function ruleOf(event: string): Rule {
    return (Object.hasOwn(rules, event) && rules[event]) || {};
  }

  function openableUrl(payload: unknown): string | undefined {
    const url = String(payload ?? '');
    return /^(https?|file):\/\//i.test(url) ? url : undefined;
  }

  function idField(name: string, pattern: RegExp) {
    return (payload: unknown): Record<string, string> | undefined => {
      const value = String(fieldOf(payload, name) ?? '');
      return pattern.test(value) ? { [name]: value } : undefined;
    };
  }

  function isTheme(payload: unknown): boolean {
    return (
      ['system', 'light', 'dark'].includes(String(fieldOf(payload, 'mode'))) &&
      ['light', 'dark'].includes(String(fieldOf(payload, 'resolved')))
    );
  }

  function fieldOf(record: unknown, name: string): unknown {
    return typeof record === 'object' && record !== null ? Reflect.get(record, name) : undefined;
  }

  function isEventMessage(message: unknown): message is BridgeEventMessage {
    return fieldOf(message, 'kind') === 'event' && typeof fieldOf(message, 'event') === 'string';
  }

  function isListener(listener: unknown): listener is Listener {
    return typeof listener === 'function';
  }

  connection.on(channel, receive);
  return { onBridgeEvent };
}
