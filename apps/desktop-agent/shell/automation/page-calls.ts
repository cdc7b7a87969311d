import { markKey, markPress } from '#shared/browser/automation-input.ts';
import type { PageSessions } from '../internals.ts';
import { SUGGEST_NOTHING } from '../pages/page-program.ts';
import type { PageView } from '../types/index.ts';
import { keepTabInside } from './caret.in-page.ts';
import type { Params } from './client.ts';
import type { Keyboard } from './keyboard.ts';

/** In the `modifiers` of a key. */
const SHIFT = 8;
const TAB_LIMIT_MS = 3000;

export interface PageCallRequest {
  readonly view: PageView;
  readonly params: Params;
  readonly keyboard: Keyboard;
  readonly sessions: PageSessions;
  /** False when the person wants to keep what they have in the page. */
  readonly mayLeave: () => Promise<boolean>;
  readonly close: () => Promise<unknown>;
  /** Lets the engine do it, with other parameters where some are given. */
  readonly pass: (params?: Params) => Promise<unknown>;
}

export type PageCall = (request: PageCallRequest) => unknown;

/** Calls that would reach the whole window, or that views answer in a way of their own. */
export const pageCalls: Partial<Record<string, PageCall>> = {
  async 'Page.navigate'({ mayLeave, pass }) {
    if (!(await mayLeave())) throw new Error('The person keeps this page as it is.');
    return pass();
  },
  'Page.reload': ({ view, params }) => view.reload({ ignoreCache: params.ignoreCache === true }),
  'Page.close': ({ close }) => close(),
  // Does nothing: the person decides what they look at.
  'Page.bringToFront': () => {},
  async 'Page.captureScreenshot'({ view, pass }) {
    const release = await view.keepRendering();
    return pass().finally(release);
  },
  'Emulation.setFocusEmulationEnabled': ({ view, sessions, pass }) => {
    sessions.focusPretended(view);
    return pass();
  },
  async 'Input.dispatchKeyEvent'({ view, params, keyboard, pass }) {
    const send = () => pass(markKey(params));
    const press = params.key === 'Tab' ? () => tabInside(view, params, send) : send;
    const result = await keyboard.lend(view, press, String(params.key));
    // A list over the page would be in the way of what the client does next.
    if (params.type !== 'keyUp')
      for (const frame of view.frames) frame.evaluate(SUGGEST_NOTHING).catch(() => {});
    return result;
  },
  'Input.imeSetComposition': ({ view, keyboard, pass }) => keyboard.lend(view, () => pass()),
  'Input.insertText': ({ view, params, keyboard, pass }) =>
    keyboard.insert(view, String(params.text), () => pass()),
  // Sends the event when it is its turn. A pressed button takes the keyboard with it.
  'Input.dispatchMouseEvent': ({ view, params, keyboard, pass }) =>
    params.type === 'mousePressed'
      ? keyboard.lend(view, () => pass(markPress(params)))
      : keyboard.inOrder(() => pass()),
  async 'Page.handleJavaScriptDialog'({ params, pass }) {
    // The application may have closed it already.
    return pass().catch((error) => {
      if (params.accept) throw error;
    });
  },
  // Describes the page as the client expects it. To the client all pages lie in one context, so it is told
  // which storage each one has.
  async 'Target.getTargetInfo'({ view, pass }) {
    const { targetInfo } = (await pass()) as { targetInfo: { type: string } };
    const type = targetInfo.type === 'webview' ? 'page' : targetInfo.type;
    return { targetInfo: { ...targetInfo, type, partition: view.partition } };
  },
  'Browser.getWindowForTarget': ({ view }) => {
    const { x, y, width, height } = view.window.state.bounds;
    return { windowId: view.window.id, bounds: { left: x, top: y, width, height, windowState: 'normal' } };
  },
};

async function tabInside(view: PageView, { type, modifiers }: Params, pass: () => Promise<unknown>) {
  const isBack = (Number(modifiers) & SHIFT) !== 0;
  if (type !== 'keyUp')
    await view.call(keepTabInside, [isBack, TAB_LIMIT_MS], { timeoutMs: TAB_LIMIT_MS }).catch(() => {});
  return pass();
}

const PAGE_DOMAINS = new Set(
  `Accessibility Animation Audits CSS CacheStorage Console DOM DOMDebugger DOMSnapshot DOMStorage Debugger
  DeviceAccess Emulation EventBreakpoints Fetch HeapProfiler IO IndexedDB Input Inspector LayerTree Log Media Network
  Overlay Page Performance PerformanceTimeline Profiler Runtime Security ServiceWorker WebAudio WebAuthn`.split(
    /\s+/,
  ),
);

/** The call that has a page save files wherever the client says. */
const WRITES_FILES = 'Page.setDownloadBehavior';

/** Whether a call is for a page. Everything else would reach beyond it. */
export function isForPages(method: string): boolean {
  if (method === 'Target.setAutoAttach' || method === 'Target.detachFromTarget') return true;
  return method !== WRITES_FILES && PAGE_DOMAINS.has(method.split('.')[0] ?? '');
}
