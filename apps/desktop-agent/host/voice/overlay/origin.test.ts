import { expect, test } from 'vitest';
import type { ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../../tabs/contract.ts';
import type { WorkspaceWindows } from '../../windows/contract.ts';
import { createVoiceOrigin } from './origin.ts';

test('a question that began over a private page stays private when its window closes', () => {
  const state = { closed: false };
  const window = { state } as ShellWindow;
  const workspace = {
    registry: new Set([window]),
    workspaceWindows: [window],
    pageForWindowRequest: () => 'shown',
  } as unknown as WorkspaceWindows;
  let incognito = true;
  const origin = createVoiceOrigin({
    windows: { focused: undefined },
    workspace: () => workspace,
    tabs: () => ({ get: (id) => (id === 'shown' ? ({ incognito } as Tab) : undefined) }),
  });
  origin.rememberVoiceOriginWindow();
  state.closed = true;
  expect(origin.isPrivate).toBe(true);

  // A new question is about what is shown now.
  state.closed = false;
  incognito = false;
  origin.rememberVoiceOriginWindow();
  state.closed = true;
  expect(origin.isPrivate).toBe(false);
});
