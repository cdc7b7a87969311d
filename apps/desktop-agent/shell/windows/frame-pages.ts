import { shellError } from '../engine/errors.ts';
import type { ElementPermission, FramePage, FramePages } from '../internals.ts';
import type { ShellWindow } from '../types/index.ts';
import type { Post } from '../views/questions.ts';
import { receiveInDialog } from '../views/typing-ahead.ts';
import type { OwnWindows } from './windows.ts';

export function createFramePages(
  windows: OwnWindows,
  permissions: Post<ElementPermission, boolean>,
): FramePages {
  function any(wanted?: ShellWindow): FramePage {
    const window = wanted ?? windows.focused ?? windows.all[0];
    if (!window || window.state.closed) throw shellError('gone', 'There is no window.');
    const own = windows.own(window);
    const { session, call } = own.link;
    return Object.freeze({ window, session, call, receiveTyping: () => receiveInDialog(own) });
  }

  return Object.freeze({ any, answerPermission: permissions.fill });
}
