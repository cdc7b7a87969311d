// The host's end of the script in websites. What arrives is the page's own word; only who it is comes from the engine.
import { isFilledText, membersOf, textOf } from '#shared/checks.ts';
import type { Decision } from '#shared/permissions/decisions.ts';
import type { Notifications, PageScript, PageView, Sender, ShownNotification } from '#shell/types/index.ts';
import { applicationIcon } from '../app/application-icon.ts';
import type { NativeClipboard } from '../app/native-clipboard.ts';
import { showNativeNotification } from '../app/native-notifications.ts';
import type { AuthorizedIpcRegistrar, IpcChannel } from '../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../bridge/surface-ipc.ts';
import type { Tab } from '../tabs/contract.ts';
import { installPermissionAdapters } from './adapters.in-page.ts';
import type { GetContext } from './page-context.ts';
import {
  browserClipboardWriteAllowed,
  locationStateOf,
  orElse,
  type PermissionServices,
} from './partition-hooks.ts';

const LONGEST = { name: 120, body: 500, html: 500_000, text: 200_000 };

export const PAGE_CHANNELS = {
  siteState: 'orvan-browser-page:site-permission-state',
  siteChanged: 'orvan-browser-page:site-permissions-changed',
  notificationState: 'orvan-browser-page:notification-permission',
  notificationChanged: 'orvan-browser-page:notification-permission-state',
  notificationRequest: 'orvan-browser-page:notification-permission-request',
  locationState: 'orvan-browser-page:location-permission',
  locationChanged: 'orvan-browser-page:location-permission-state',
  show: 'orvan-browser-page:notification-show',
  close: 'orvan-browser-page:notification-close',
  event: 'orvan-browser-page:notification-event',
  write: 'orvan-browser-page:clipboard-write',
  writeText: 'orvan-browser-page:clipboard-write-text',
} as const;

export const permissionPageScript: PageScript = {
  world: 'page',
  frames: 'main',
  channels: Object.values(PAGE_CHANNELS),
  source: `(connection) => (${installPermissionAdapters})(connection, ${JSON.stringify(PAGE_CHANNELS)})`,
};

export function answerPageChannels(
  authorizedIpc: AuthorizedIpcRegistrar,
  parts: PermissionServices & {
    readonly tabOf: (view: PageView) => Tab | undefined;
    readonly getContext: GetContext;
    readonly clipboard: NativeClipboard;
    readonly pageNotifications: ReturnType<typeof createBrowserPageNotificationController>;
  },
): void {
  const { tabOf, site, notifications, clipboard, pageNotifications } = parts;
  const browserPageIpc = createSurfaceIpc(
    authorizedIpc,
    ({ view, frame }) => !frame.parent && Boolean(tabOf(view)),
  );
  type Answerer<Answer> = (tab: Tab, origin: string, argument: unknown) => Answer;

  function tellState(channel: IpcChannel, state: Answerer<Decision>): void {
    browserPageIpc.sync(channel, ({ view, origin }, argument) => {
      const tab = tabOf(view);
      return { permission: tab ? orElse('denied', () => state(tab, origin, argument)) : 'denied' };
    });
  }

  function answer(channel: IpcChannel, refusal: object, reply: Answerer<Promise<object | false>>): void {
    async function handle({ view, origin }: Sender, argument: unknown): Promise<object> {
      const tab = tabOf(view);
      return (tab && (await reply(tab, origin, argument).catch(() => false as const))) || refusal;
    }
    // Each holds its one argument to limits of its own.
    browserPageIpc.handle(channel, handle, { validate: (args) => args.length <= 1 });
  }

  /**
   * Whether a page may write to the clipboard: only the one in front of the person, right after they have pressed
   * something in it.
   */
  async function mayWriteClipboard(tab: Tab, origin: string): Promise<boolean> {
    const context = parts.getContext(tab);
    if (!context?.active || !context.owner.state.focused || !browserClipboardWriteAllowed(tab, origin))
      return false;
    return (await tab.view.evaluate('navigator.userActivation.isActive')) === true;
  }

  tellState(PAGE_CHANNELS.siteState, (tab, origin, id) => site.state(tab, textOf(id), origin));
  tellState(PAGE_CHANNELS.notificationState, notifications.state);
  tellState(PAGE_CHANNELS.locationState, (tab, origin) => locationStateOf(parts, tab, origin));
  answer(PAGE_CHANNELS.notificationRequest, { permission: 'denied' }, async (tab, origin) => ({
    permission: await notifications.request(tab, origin),
  }));
  answer(PAGE_CHANNELS.show, { ok: false }, async (tab, origin, options) => ({
    ok:
      notifications.state(tab, origin) === 'granted' && (await pageNotifications.show(tab, origin, options)),
  }));
  answer(PAGE_CHANNELS.close, { ok: false }, async (tab, _, id) => ({
    ok: true,
    closed: pageNotifications.close(tab, textOf(id)),
  }));
  answer(PAGE_CHANNELS.write, { ok: false }, async (tab, origin, content) => {
    const { html, text } = membersOf(content);
    if (!isFilledText(html, LONGEST.html) || !isFilledText(text, LONGEST.text)) return false;
    return (await mayWriteClipboard(tab, origin)) && clipboard.writeRichText({ html, text });
  });
  answer(PAGE_CHANNELS.writeText, { ok: false }, async (tab, origin, text) => {
    if (typeof text !== 'string' || text.length > LONGEST.text) return false;
    return (await mayWriteClipboard(tab, origin)) && clipboard.writeText(text);
  });
}

/**
 * Shows the notifications of pages as the system's. Each names its site: the system knows only the application, and a
 * site could pass for anybody.
 */
export function createBrowserPageNotificationController(
  notifications: () => Notifications,
  activate: (tab: Tab) => void,
) {
  const open = new WeakMap<Tab, Map<string, Promise<ShownNotification | null>>>();
  const cut = (value: unknown, longest: number) => textOf(value).trim().slice(0, longest);

  function close(tab: Tab, id: string): boolean {
    open
      .get(tab)
      ?.get(id)
      ?.then((shown) => shown?.close())
      .catch(() => {});
    return open.get(tab)?.delete(id) ?? false;
  }

  async function show(tab: Tab, origin: string, options: unknown): Promise<boolean> {
    const given = membersOf(options);
    const [id, title] = [cut(given.id, LONGEST.name), cut(given.title, LONGEST.name)];
    if (!id || !title) return false;
    close(tab, id);
    const own = open.get(tab) ?? new Map<string, Promise<ShownNotification | null>>();
    function tell(type: 'show' | 'click' | 'close' | 'error'): void {
      if (type === 'click') activate(tab);
      if ((type === 'close' || type === 'error') && own.get(id) === showing) own.delete(id);
      if (!tab.view.state.closed) tab.view.send(PAGE_CHANNELS.event, { id, type });
    }
    const showing = showNativeNotification(
      {
        title,
        body: [cut(given.body, LONGEST.body), new URL(origin).host].filter(Boolean).join('\n'),
        icon: applicationIcon(),
        silent: given.silent === true,
        onShow: () => tell('show'),
        onClick: () => tell('click'),
        onClose: () => tell('close'),
        onFailed: () => tell('error'),
      },
      notifications(),
    );
    open.set(tab, own.set(id, showing));
    return (await showing) !== null;
  }

  function closeAll(tab: Tab): void {
    for (const id of [...(open.get(tab)?.keys() ?? [])]) close(tab, id);
  }

  return Object.freeze({ show, close, closeAll });
}
