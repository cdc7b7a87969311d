import type { Decision } from '#shared/permissions/decisions.ts';
import type { PageConnection } from '#shell/types/index.ts';
import type { PAGE_CHANNELS } from './page-channels.ts';

/**
 * Makes a website's own interfaces show the host's decisions, and its notifications the system's. It decides nothing,
 * and asks nothing until the page does.
 */
export function installPermissionAdapters(connection: PageConnection, channels: typeof PAGE_CHANNELS): void {
  type Answer = { readonly permission?: unknown; readonly ok?: unknown } | null;
  type Descriptor = { readonly name: string; readonly panTiltZoom?: boolean };
  type Policy = { features(): string[]; allowsFeature(feature: string): boolean };

  /**
   * The permissions that the host may answer. Of all others the engine itself says that it refuses them,
   * whatever the host decides.
   */
  const SAME_NAMES = `microphone camera clipboard-read idle-detection window-management storage-access
    top-level-storage-access local-fonts screen-wake-lock`.split(/\s+/);

  function capabilityOf({ name, panTiltZoom }: Descriptor): string | undefined {
    if (name === 'camera' && panTiltZoom) return 'camera-pan-tilt-zoom';
    return name === 'pointer-lock' ? 'pointerLock' : SAME_NAMES.find((same) => same === name);
  }

  function decisionOf(answer: unknown): Decision {
    const permission = (answer as Answer)?.permission;
    return permission === 'granted' || permission === 'denied' ? permission : 'default';
  }

  const stateOf = (decision: Decision) => (decision === 'default' ? 'prompt' : decision);

  function fire(target: EventTarget, type: string): void {
    const event = new Event(type);
    try {
      Reflect.get(target, `on${type}`)?.call?.(target, event);
    } catch (error) {
      reportError(error);
    }
    target.dispatchEvent(event);
  }

  /** The host's answers, kept until it tells of a change: each question stops the page for a moment. */
  const known = new Map<string, Decision>();
  const comparers: (() => void)[] = [];

  function read(channel: string, id = ''): Decision {
    const decision = known.get(channel + id) ?? decisionOf(connection.askUnseen(channel, id));
    known.set(channel + id, decision);
    return decision;
  }

  const notificationPermission = () => read(channels.notificationState);

  for (const channel of [channels.siteChanged, channels.locationChanged, channels.notificationChanged])
    connection.on(channel, () => {
      known.clear();
      for (const compare of comparers) compare();
    });

  class SitePermissionStatus extends EventTarget {
    readonly name: string;
    onchange = null;
    readonly #read: () => Decision;

    constructor(name: string, readDecision: () => Decision) {
      super();
      this.name = name;
      this.#read = readDecision;
      let reported = this.state;
      comparers.push(() => {
        if (reported === this.state) return;
        reported = this.state;
        fire(this, 'change');
      });
    }

    get state(): PermissionState {
      const policy: Policy | undefined = Reflect.get(document, 'featurePolicy');
      const isForbidden = policy?.features().includes(this.name) && !policy.allowsFeature(this.name);
      return isForbidden ? 'denied' : stateOf(this.#read());
    }
  }

  const { query } = Permissions.prototype;
  Permissions.prototype.query = async function (descriptor) {
    const native = await query.call(this, descriptor);
    const { name } = descriptor;
    const id = capabilityOf(descriptor);
    if (name === 'notifications') return new SitePermissionStatus(name, notificationPermission);
    if (name === 'geolocation') return new SitePermissionStatus(name, () => read(channels.locationState));
    return id ? new SitePermissionStatus(name, () => read(channels.siteState, id)) : native;
  };

  const publish = (name: string, value: unknown, enumerable: boolean) =>
    Object.defineProperty(window, name, { value, enumerable, configurable: true, writable: true });
  publish(
    '__orvanClipboard',
    {
      write: ({ html = '', text = '' }) =>
        connection.request(channels.write, { html: String(html), text: String(text) }),
      writeText: (text = '') => connection.request(channels.writeText, String(text)),
    },
    false,
  );

  if (!('Notification' in window)) return;
  const maxActions = Number(Reflect.get(Notification, 'maxActions')) || 0;
  const shown = new Map<string, EventTarget>();
  let count = 0;
  const freshId = () => `${Date.now().toString(36)}-${(++count).toString(36)}`;

  async function show(id: string, title: unknown, options?: NotificationOptions): Promise<boolean> {
    const message = {
      id,
      title: String(title),
      body: String(options?.body ?? ''),
      silent: options?.silent === true,
    };
    return ((await connection.request(channels.show, message).catch(() => null)) as Answer)?.ok === true;
  }

  function hear(id: string, type: string): void {
    const notification = shown.get(id);
    if (type === 'close' || type === 'error') shown.delete(id);
    if (notification) fire(notification, type);
  }

  connection.on(channels.event, (event) => {
    const { id, type } = event as { id: string; type: string };
    hear(id, type);
  });

  class OrvanNotification extends EventTarget {
    static readonly maxActions = maxActions;
    onclick = null;
    onclose = null;
    onerror = null;
    onshow = null;
    readonly #id = `page-${freshId()}`;

    constructor(title: string, options?: NotificationOptions) {
      super();
      const { body = '', tag = '', icon = '', silent, data } = options ?? {};
      Object.assign(this, {
        title: String(title),
        body: String(body),
        tag: String(tag),
        icon: String(icon),
        silent: silent === true,
        data,
      });
      shown.set(this.#id, this);
      void show(this.#id, title, options).then((ok) => ok || hear(this.#id, 'error'));
    }

    static get permission(): Decision {
      return notificationPermission();
    }

    static async requestPermission(callback?: (decision: Decision) => void): Promise<Decision> {
      const decision = await connection
        .request(channels.notificationRequest)
        .then(decisionOf, () => 'denied' as const);
      known.set(channels.notificationState, decision);
      if (typeof callback === 'function') callback(decision);
      return decision;
    }

    close(): void {
      shown.delete(this.#id);
      connection.request(channels.close, this.#id).catch(() => {});
    }
  }

  publish('Notification', OrvanNotification, true);
  if ('PushManager' in window)
    PushManager.prototype.permissionState = async () => stateOf(notificationPermission());
  if ('ServiceWorkerRegistration' in window)
    ServiceWorkerRegistration.prototype.showNotification = async (title, options) => {
      // The host replaces a notification whose id comes again.
      const tag = String(options?.tag ?? '')
        .trim()
        .slice(0, 80);
      if (!(await show(`registration-${tag || freshId()}`, title, options)))
        throw new Error('Notification permission was not granted.');
    };
}
