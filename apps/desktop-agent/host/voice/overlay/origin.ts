import type { ShellWindow, Windows } from '#shell/types/index.ts';
import type { Tab, Tabs } from '../../tabs/contract.ts';
import type { WorkspaceWindows } from '../../windows/contract.ts';

/** The window in which the latest question or dictation began. Questions are about what it shows. */
export interface VoiceOrigin {
  rememberVoiceOriginWindow(): void;
  /** It was there and has gone; nothing takes its place. */
  readonly voiceOriginClosed: boolean;
  readonly tab: Tab | undefined;
  /** The question is asked over a private page, or was when its window closed. */
  readonly isPrivate: boolean;
}

export function createVoiceOrigin(parts: {
  readonly windows: Pick<Windows, 'focused'>;
  readonly workspace: () => WorkspaceWindows;
  readonly tabs: () => Pick<Tabs, 'get'>;
}): VoiceOrigin {
  let origin: ShellWindow | undefined;
  let beganPrivate = false;

  const tab = () => parts.tabs().get(voiceOriginPageId());

  function rememberVoiceOriginWindow(): void {
    const { registry, workspaceWindows } = parts.workspace();
    const { focused } = parts.windows;
    const isOrigin = (window: ShellWindow) => registry.has(window) && !window.state.closed;
    origin = (focused && isOrigin(focused) ? focused : workspaceWindows.find(isOrigin)) ?? origin;
    beganPrivate = tab()?.incognito === true;
  }

  function voiceOriginPageId(): string {
    const workspace = parts.workspace();
    if (!origin) return workspace.selectedPageIdOf(workspace.current);
    return origin.state.closed ? '' : workspace.pageForWindowRequest(origin);
  }

  return Object.freeze({
    rememberVoiceOriginWindow,
    get voiceOriginClosed() {
      return origin?.state.closed === true;
    },
    get tab() {
      return tab();
    },
    get isPrivate() {
      return origin?.state.closed ? beganPrivate : tab()?.incognito === true;
    },
  });
}
