import type { EngineSession } from '../engine/connection.ts';
import { shellError } from '../engine/errors.ts';
import type { PageSessions } from '../internals.ts';
import type { PageView, ShellWindow } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import type { OwnViews } from './views.ts';

/** A partition can only be reached through one of its pages; one made for that goes when nobody has asked for long. */
const HELPER_IDLE_MS = 2_000;

export function createPageSessions(views: OwnViews, windows: () => readonly ShellWindow[]): PageSessions {
  const helpers = new Map<string, { readonly view: Promise<PageView>; timer: NodeJS.Timeout | undefined }>();

  function session(view: PageView): EngineSession {
    return liveOf(view).session;
  }

  function liveOf(view: PageView): LiveView {
    const live = views.live.find((one) => one.id === view.id);
    if (!live) throw shellError('gone', 'The view is closed.');
    return live;
  }

  async function inPartition(partition: string): Promise<EngineSession> {
    const there = views.live.find((live) => live.options.partition === partition && live.ready);
    return there ? there.session : session(await helperIn(partition));
  }

  function helperIn(partition: string): Promise<PageView> {
    const helper = helpers.get(partition) ?? { view: createHelper(partition), timer: undefined };
    helpers.set(partition, helper);
    clearTimeout(helper.timer);
    helper.timer = setTimeout(() => {
      helpers.delete(partition);
      void helper.view.then(
        (view) => view.close(),
        () => {},
      );
    }, HELPER_IDLE_MS);
    helper.timer.unref();
    return helper.view;
  }

  async function createHelper(partition: string): Promise<PageView> {
    const [window] = windows();
    if (!window) throw shellError('gone', 'A partition can only be reached while a window is open.');
    return views.createHelper({ window, partition });
  }

  return Object.freeze({
    session,
    inPartition,
    openHelper: createHelper,
    prepare: views.sessions.prepare,
    focusPretended(view: PageView) {
      liveOf(view).pretendsFocus = true;
    },
    addPartitionScript: views.sessions.addPartitionScript,
    find(frameOrTargetId: string) {
      for (const live of views.live) {
        const frame = live.frames.byId(frameOrTargetId);
        if (frame) return { view: live.view, frame };
      }
      const owner = views.sessions.ownerOf(frameOrTargetId);
      return owner && { view: owner.view, frame: undefined };
    },
  });
}
