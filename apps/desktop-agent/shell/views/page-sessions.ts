import { setTimeout as sleep } from 'node:timers/promises';
import type { EngineSession } from '../engine/connection.ts';
import { shellError } from '../engine/errors.ts';
import type { PageSessions } from '../internals.ts';
import type { KeyboardLoan } from '../pages/keys.in-page.ts';
import { keyboardLoanProgram, releaseKeysProgram } from '../pages/page-program.ts';
import type { PageView, ShellWindow, Windows } from '../types/index.ts';
import type { FrameCommands } from '../windows/frame-page.in-page.ts';
import type { LiveView } from './live-view.ts';
import { takeLentKeyboard } from './loans.ts';
import { catchStrayKeys, isKeyboardKept } from './stray-keys.ts';
import { isUnderWay, takeKeyboard, untilTyped } from './typing-ahead.ts';
import { changeFocus, isJustCalled, type OwnViews } from './views.ts';

/**
 * How long an unused helper page stays. A partition can only be reached through one of its pages; one made
 * for that goes when nobody has asked for long.
 */
const HELPER_IDLE_MS = 2_000;

/** How long a window may take to know whether the person is still in it, also on a busy machine. */
const ARRIVAL_LIMIT_MS = 3_000;
const LOOK_AGAIN_MS = 5;

/** How long a page may take to be told of a key, and to get it. */
const KEY_LIMIT_MS = 1_000;

interface Helper {
  readonly view: Promise<PageView>;
  users: number;
  timer: NodeJS.Timeout | undefined;
}

export function createPageSessions(views: OwnViews, windows: Pick<Windows, 'all' | 'focused'>): PageSessions {
  const helpers = new Map<string, Helper>();

  function session(view: PageView): EngineSession {
    return liveOf(view).session;
  }

  function liveOf(view: PageView): LiveView {
    const live = views.live.find((one) => one.id === view.id);
    if (!live) throw shellError('gone', 'The view is closed.');
    return live;
  }

  async function inPartition<Result>(
    partition: string,
    work: (page: EngineSession) => Promise<Result>,
  ): Promise<Result> {
    const there = views.live.find(
      (live) => live.options.partition === partition && live.ready && !live.helper,
    );
    if (!there) return inHelper(partition, work);
    try {
      return await work(there.session);
    } catch (error) {
      if (!there.state.current.closed) throw error;
      // The person has closed it meanwhile.
      return inHelper(partition, work);
    }
  }

  async function inHelper<Result>(
    partition: string,
    work: (page: EngineSession) => Promise<Result>,
  ): Promise<Result> {
    const helper = helpers.get(partition) ?? addHelper(partition);
    clearTimeout(helper.timer);
    helper.users++;
    try {
      return await work(session(await helper.view));
    } finally {
      helper.users--;
      if (helper.users === 0)
        helper.timer = setTimeout(() => removeHelper(partition, helper), HELPER_IDLE_MS);
      helper.timer?.unref();
    }
  }

  function addHelper(partition: string): Helper {
    const helper: Helper = { view: createHelper(partition), users: 0, timer: undefined };
    helpers.set(partition, helper);
    const forget = () => forgetHelper(partition, helper);
    // It goes with its window.
    helper.view.then((view) => view.on('closed', forget), forget);
    return helper;
  }

  function removeHelper(partition: string, helper: Helper): void {
    forgetHelper(partition, helper);
    void helper.view.then(
      (view) => view.close(),
      () => {},
    );
  }

  function forgetHelper(partition: string, helper: Helper): void {
    if (helpers.get(partition) === helper) helpers.delete(partition);
  }

  async function createHelper(partition: string): Promise<PageView> {
    const [window] = windows.all;
    if (!window) throw shellError('gone', 'A partition can only be reached while a window is open.');
    return views.createHelper({ window, partition });
  }

  /**
   * Waits until one of the window's views has the keyboard. Whoever leaves a window, or one of its pages, has
   * the keyboard nowhere for a moment.
   */
  async function untilArrived(window: ShellWindow): Promise<void> {
    const isOnItsWay = () =>
      windows.focused === window &&
      !views.live.some(({ own, state }) => own.window === window && state.current.focused);
    for (const end = performance.now() + ARRIVAL_LIMIT_MS; isOnItsWay() && performance.now() < end; )
      await sleep(LOOK_AGAIN_MS);
  }

  /**
   * Waits for the person's page that has just been given the keyboard. One that is busy tells late, and the frame page
   * would then take the keyboard back from whoever has it by that time.
   */
  async function untilCalledTells(live: LiveView): Promise<void> {
    while (isAnyCalled(live)) await sleep(LOOK_AGAIN_MS);
  }

  function isAnyCalled({ own }: LiveView): boolean {
    const isCalled = (live: LiveView) =>
      live.own === own && live.pretenders === 0 && live.state.current.visible && isJustCalled(live);
    return own.window.state.focused && views.live.some(isCalled);
  }

  /** Gives a view the keyboard while the person is elsewhere. `give` tells whether they have come back meanwhile. */
  async function giveUnnoticed(live: LiveView, give: () => Promise<boolean>): Promise<boolean> {
    const { own, state } = live;
    let isBack = false;
    await own.whileLeft(async () => {
      isBack = await give();
      if (isBack) return;
      live.tellsLate = state.current.focused ? 0 : live.tellsLate + 1;
      // Its page takes itself for the one that the person types in.
      for (const other of views.live) if (other.own === own) changeFocus(other, false);
    });
    return isBack;
  }

  return Object.freeze({
    session,
    inPartition,
    postponeDocument: views.popups.postpone,
    openHelper: createHelper,
    prepare: views.sessions.prepare,
    gate: (targetId: string) => views.live.find((live) => live.targetId === targetId)?.gate,
    focusPretended(view: PageView) {
      liveOf(view).pretenders += 1;
    },
    drive: (view: PageView) => liveOf(view).leaving.drive(),
    async untilTyped(view: PageView, limitMs: number) {
      const live = liveOf(view);
      const end = performance.now() + limitMs;
      // They may go on in the middle of it.
      do {
        await untilTyped(live, end - performance.now());
        await untilCalledTells(live);
        await live.returning;
      } while ((isUnderWay(live) || isAnyCalled(live)) && performance.now() < end);
    },
    takeKeyboard: (view: PageView) => takeLentKeyboard(liveOf(view)),
    isBehindPanel: ({ window }: PageView) => isKeyboardKept(window),
    async catchStrayKeys(view: PageView, owner: PageView, loan: KeyboardLoan) {
      const live = liveOf(owner);
      const isLeft = !windows.focused;
      const lent = await catchStrayKeys(liveOf(view), live, loan);
      return isLeft ? { ...lent, giveBack: () => giveUnnoticed(live, lent.giveBack) } : lent;
    },
    async awaitKey(view: PageView, key?: string) {
      const program = key
        ? keyboardLoanProgram({ key, kept: 0, until: Date.now() + KEY_LIMIT_MS })
        : releaseKeysProgram(0);
      const { frames } = liveOf(view);
      await Promise.allSettled(
        frames.all.map((frame) => frame.evaluate(program, { timeoutMs: KEY_LIMIT_MS })),
      );
    },
    async leftView(view: PageView) {
      const left = await liveOf(view).own.link.call(leftInFrame);
      // One that automation works in, too, never tells that it has the keyboard again.
      return views.live.find(({ id, pretenders }) => String(id) === left && pretenders === 0)?.view;
    },
    async heir(view: PageView) {
      await untilArrived(view.window);
      const { focused = view.window } = windows;
      if (focused === view.window) return undefined;
      const heir = await liveOf(view).own.link.call(heirInFrame);
      return views.live.find(({ id }) => String(id) === heir)?.view;
    },
    async leaveKeyboardTo(view: PageView) {
      const live = liveOf(view);
      const inWindow = views.live.filter(({ own }) => own === live.own);
      const { focused } = windows;
      // They are back already, and have clicked where they want to go on.
      if (
        focused === view.window &&
        inWindow.some(({ state }) => state.current.focused && state.current.visible)
      )
        return;
      if (!focused || live.pretenders > 0) return view.focus();
      await giveUnnoticed(live, () => takeKeyboard(live).then(() => false));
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

/** Runs in the frame page. */
function heirInFrame(): string {
  return (globalThis as unknown as { shellFrame: Pick<FrameCommands, 'heir'> }).shellFrame.heir();
}

/** Runs in the frame page. While a dialog has the keyboard, the person may be writing there. */
function leftInFrame(): string {
  const { shellFrame } = globalThis as unknown as { shellFrame: Pick<FrameCommands, 'heir'> };
  return document.activeElement?.shadowRoot ? '' : shellFrame.heir();
}
