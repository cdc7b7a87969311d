// The picker of what a page may capture. It covers that page's tab and nothing else, and hides with it.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, type Unread } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { PageView, ShellWindow, Views } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import { TOOL_PAGE, tellMoved, writeToolPage } from '../../page-tools/contract.ts';
import type { Tab, Tabs } from '../../tabs/contract.ts';
import type { ShareSource, SourceList } from './share-sources.ts';
import {
  runSourceDialog,
  SHARE_CHANNELS,
  type ShareAction,
  type ShownSource,
} from './source-dialog.in-page.ts';
import { SOURCE_DIALOG_BODY, SOURCE_DIALOG_STYLE } from './source-dialog-page.ts';

export interface DialogRequest {
  readonly tab: Tab;
  readonly window: ShellWindow;
  readonly origin: string;
  readonly audioRequested: boolean;
  readonly signal: AbortSignal;
  readonly list: SourceList;
  /** Looks again. */
  readonly load: () => Promise<SourceList>;
  readonly isScreenBlocked: () => boolean;
  readonly openSettings: () => void;
}

export interface ShareChoice {
  readonly source: ShareSource;
  readonly shareAudio: boolean;
}

/** Asks what to share. Undefined when the picker had to close without an answer. */
export type DisplaySourceDialog = (request: DialogRequest) => Promise<ShareChoice | 'cancelled' | undefined>;

export function createDisplaySourceDialog(parts: {
  readonly views: Pick<Views, 'create'>;
  readonly ipc: AuthorizedIpcRegistrar;
  readonly tabs: Pick<Tabs, 'listen' | 'selectedIn' | 'isLive'>;
  readonly watchKeys: (view: PageView) => void;
}): DisplaySourceDialog {
  const { tabs } = parts;
  const open = new Map<PageView, (action: unknown) => void>();
  const ipc = createSurfaceIpc(parts.ipc, ({ view }) => open.has(view));
  ipc.on(SHARE_CHANNELS.action, ({ view }, action) => open.get(view)?.(action));

  return async (request) => {
    const { tab, window, signal, load, isScreenBlocked } = request;
    const view = await parts.views.create({ ...TOOL_PAGE, window, background: 'transparent' });
    const answer = Promise.withResolvers<ShareChoice | 'cancelled' | undefined>();
    const close = () => answer.resolve(undefined);
    const reviews = createEpoch();
    let { list } = request;
    let isVisible = false;
    let wasPresented = false;
    /** Whether the list is being read again: the one on the screen may be out of date. */
    let reviewing = false;
    let wasBlocked = isScreenBlocked();

    const isPresented = () =>
      tabs.isLive(tab) &&
      tabs.selectedIn(window) === tab &&
      tab.view.window === window &&
      tab.view.state.visible;

    function sync(): void {
      const visible = isPresented();
      if (visible) view.setBounds(tab.view.state.bounds).catch(() => {});
      if (visible === isVisible) return;
      isVisible = visible;
      view.setVisible(visible).catch(() => {});
      if (!visible) return;
      tellMoved(view);
      // What was offered before may have changed while the person was elsewhere.
      if (wasPresented) void review();
      else void readPreviews(reviews.watch());
      wasPresented = true;
      view
        .raise()
        .then(() => view.focus())
        .catch(() => {});
    }

    async function review({ keep = false, notice = '' } = {}): Promise<void> {
      const isCurrent = reviews.begin();
      reviewing = true;
      view.send(SHARE_CHANNELS.reviewing, keep);
      try {
        const next = await load();
        if (!isCurrent()) return;
        const before = new Set(list.sources.filter((one) => one.isAvailable()).map(({ id }) => id));
        list = next;
        wasBlocked = isScreenBlocked();
        const kept = keep ? next.sources.map(({ id }) => id).filter((id) => before.has(id)) : [];
        view.send(SHARE_CHANNELS.sources, { sources: shown(next), kept, blocked: wasBlocked, notice });
        reviewing = false;
        await readPreviews(isCurrent);
      } catch {
        if (isCurrent()) view.send(SHARE_CHANNELS.failed);
      }
    }

    /** Takes the pictures of the tabs, one after another: each has to paint for its picture. */
    async function readPreviews(isCurrent: () => boolean): Promise<void> {
      const isWanted = () => isCurrent() && open.has(view);
      const { sources, readDesktopPreviews } = list;
      const desktop = readDesktopPreviews()
        .then((pictures) => isWanted() && view.send(SHARE_CHANNELS.previews, pictures))
        .catch(() => {});
      for (const { id, readPreview } of sources) {
        if (!isWanted()) return;
        const preview = await readPreview?.().catch(() => undefined);
        if (preview && isWanted()) view.send(SHARE_CHANNELS.previews, [{ id, preview }]);
      }
      await desktop;
      if (isWanted()) view.send(SHARE_CHANNELS.previews, null);
    }

    function act(action: unknown): void {
      const { kind, id, shareAudio, keep } = membersOf(action as Unread<ShareAction>);
      if (kind === 'cancel') answer.resolve('cancelled');
      else if (kind === 'settings') request.openSettings();
      else if (kind === 'refresh') void review({ keep: keep === true });
      else if (kind === 'share' && isVisible && !reviewing) {
        const source = list.sources.find((one) => one.id === id);
        if (source?.isAvailable()) answer.resolve({ source, shareAudio: shareAudio === true });
        else void review({ notice: 'That source changed or closed. Choose a source again.' });
      }
    }

    /** Reads the list again when the person may have come back from the system's settings. */
    function recheck(): void {
      if (isVisible && !reviewing && (wasBlocked || isScreenBlocked())) void review({ keep: true });
    }

    open.set(view, act);
    const offs = [
      view.on('closed', close),
      view.on('crashed', close),
      window.on('closed', close),
      window.on('focus', recheck),
    ];
    signal.addEventListener('abort', close);
    try {
      if (signal.aborted) return undefined;
      await writeToolPage(view, {
        title: 'Share your screen',
        style: SOURCE_DIALOG_STYLE,
        body: SOURCE_DIALOG_BODY,
        script: runSourceDialog,
        comesUnasked: true,
        data: {
          channels: SHARE_CHANNELS,
          origin: request.origin,
          audioRequested: request.audioRequested,
          appName: BRAND_NAME,
          blocked: wasBlocked,
          sources: shown(list),
        },
      });
      parts.watchKeys(view);
      offs.push(
        tabs.listen({
          showing: sync,
          shown: sync,
          hidden: sync,
          resized: sync,
          surfaceChanged: sync,
          removed: sync,
        }),
      );
      sync();
      return await answer.promise;
    } catch {
      return undefined;
    } finally {
      signal.removeEventListener('abort', close);
      for (const off of offs) off();
      open.delete(view);
      await view.close().catch(() => {});
      if (isPresented()) await tab.view.focus().catch(() => {});
    }
  };
}

function shown({ sources }: SourceList): ShownSource[] {
  return sources.map(({ id, kind, name }) => ({ id, kind, name }));
}
