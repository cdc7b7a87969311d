import type { HostEventChannel } from '#shared/bridge/host-events.ts';
import type { HostMethodChannel, SynchronousHostMethod } from '#shared/bridge/host-methods.ts';
import type { HostToRuntimeMessage } from '#shared/processes/messages.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import { type Bridge, createBridge } from '../bridge.ts';
import type { CallerHandler, SenderHandler } from '../handler-registry.ts';
import type { BridgeSurfaces } from '../surfaces.ts';
import { createFakePages, type FakePage } from './fake-pages.ts';

export const UI = 'http://127.0.0.1:5183/';

/** The bridge carries whatever it is given, so its tests aren't held to the areas' contracts. */
interface UntypedBridge extends Omit<Bridge, 'mainIpc' | 'settingIpc' | 'events'> {
  readonly settingIpc: {
    answer(
      method: SynchronousHostMethod,
      handler: (...args: unknown[]) => unknown,
      refused: null | false,
    ): void;
  };
  readonly mainIpc: {
    handle(channel: HostMethodChannel, handler: CallerHandler): void;
    handleForCaller(channel: HostMethodChannel, handler: SenderHandler): void;
  };
  readonly events: {
    pushToWindow(window: ShellWindow, channel: HostEventChannel, payload?: unknown): void;
    pushToAll(channel: HostEventChannel, payload?: unknown): void;
  };
}

export interface BridgeStage extends UntypedBridge {
  /** Pages the bridge knows by their role, all at the UI's address. */
  readonly shellWindow: FakePage;
  readonly otherWindow: FakePage;
  readonly taskWindow: FakePage;
  readonly voiceOverlay: FakePage;
  readonly internalDocument: FakePage;
  readonly websiteTab: FakePage;
  readonly surfaces: BridgeSurfaces;
  /** What the runtime was sent. Empty it to see what comes next. */
  readonly sentToRuntime: HostToRuntimeMessage[];
  stopRuntime(): void;
  /** The runtime dies. Another one is there as soon as the answer is called. */
  loseRuntime(): () => Promise<void>;
  /** The UI's pages lose their server. They are served at the given address as soon as the answer is called. */
  loseFrontend(): (url: string) => void;
}

/** An application with one page of every kind, and a runtime that only listens. */
export function setBridgeStage(): BridgeStage {
  const pages = createFakePages();
  const shellWindow = pages.open(UI);
  const otherWindow = pages.open(UI);
  const taskWindow = pages.open(UI);
  const voiceOverlay = pages.open(`${UI}voice-overlay.html`);
  const internalDocument = pages.openIn(otherWindow, `${UI}?orvanta-document=preferences`);
  const websiteTab = pages.openIn(shellWindow, 'https://example.com/');

  let currentWindow: ShellWindow = shellWindow.window;
  let frontendUrl = UI;
  let frontendAbsence: Promise<void> | undefined;
  const surfaces: BridgeSurfaces = {
    get frontendUrl() {
      return frontendUrl;
    },
    get frontendAbsence() {
      return frontendAbsence;
    },
    get currentWindow() {
      return currentWindow;
    },
    workspaceWindows: [shellWindow.window, otherWindow.window, taskWindow.window],
    voiceOverlay: voiceOverlay.window,
    internalDocuments: [internalDocument.view] satisfies PageView[],
    activateWorkspaceWindow(window) {
      const isShellWindow = window === shellWindow.window || window === otherWindow.window;
      if (isShellWindow) currentWindow = window;
      return isShellWindow;
    },
  };

  const sentToRuntime: HostToRuntimeMessage[] = [];
  const runtime = {
    runs: true,
    send(message: HostToRuntimeMessage): boolean {
      if (runtime.runs) sentToRuntime.push(message);
      return runtime.runs;
    },
  };
  let absence: Promise<void> | undefined;
  const bridge = createBridge({ shell: pages.shell, surfaces, runtime, runtimeAbsence: () => absence });
  return {
    ...(bridge as unknown as UntypedBridge),
    shellWindow,
    otherWindow,
    taskWindow,
    voiceOverlay,
    internalDocument,
    websiteTab,
    surfaces,
    sentToRuntime,
    stopRuntime: () => {
      runtime.runs = false;
    },
    loseFrontend() {
      const back = Promise.withResolvers<void>();
      frontendAbsence = back.promise;
      frontendUrl = '';
      return (url) => {
        frontendAbsence = undefined;
        frontendUrl = url;
        back.resolve();
      };
    },
    loseRuntime() {
      const back = Promise.withResolvers<void>();
      absence = back.promise;
      bridge.runtime.runtimeExited();
      return async () => {
        absence = undefined;
        back.resolve();
        await new Promise(setImmediate);
      };
    },
  };
}
