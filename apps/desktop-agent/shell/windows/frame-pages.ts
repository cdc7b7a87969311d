import { shellError } from '../engine/errors.ts';
import type { FramePage, FramePages } from '../internals.ts';
import type { ShellWindow } from '../types/index.ts';
import { keepKeyboard } from '../views/stray-keys.ts';
import { receiveInDialog, receiverOf, untilTyped } from '../views/typing-ahead.ts';
import type { OwnViews } from '../views/views.ts';
import { whenNobodyWrites } from '../views/writing.ts';
import type { OwnWindows } from './windows.ts';

/** How long to wait for what was typed. A page that hangs must not keep a menu from opening. */
const TYPING_LIMIT_MS = 5_000;

export function createFramePages(
  windows: OwnWindows,
  views: Pick<OwnViews, 'permissions' | 'live'>,
): FramePages {
  function any(wanted?: ShellWindow): FramePage {
    const window = wanted ?? windows.focused ?? windows.all[0];
    if (!window || window.state.closed) throw shellError('gone', 'There is no window.');
    const own = windows.own(window);
    const { session, call } = own.link;
    return Object.freeze({
      window,
      session,
      call,
      receiveTyping: () => receiveInDialog(own),
      keepKeyboard: () => keepKeyboard(window),
      untilTyped: () => untilTyped({ own }, TYPING_LIMIT_MS),
      receiver: (since?: number) => receiverOf(own, since)?.view,
      whenNobodyWrites: (signal?: AbortSignal) => whenNobodyWrites(window, signal),
      leadingKeys: () =>
        views.live
          .filter((live) => live.own === own && live.state.current.visible)
          .flatMap(({ keyRules }) => keyRules.filter(({ leadsAway }) => leadsAway)),
    });
  }

  return Object.freeze({ any, answerPermission: views.permissions.fill });
}
