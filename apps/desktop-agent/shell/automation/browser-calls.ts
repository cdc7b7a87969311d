import type { PageView } from '../types/index.ts';
import type { Params } from './client.ts';

/** What a client may do with the browser as a whole. */
export interface BrowserHost {
  readonly offered: readonly PageView[];
  /** Fails for everything that is not offered, as if it were not there. */
  byTarget(targetId: unknown): PageView;
  /** Tells the client of every page from now on, and of those that are there before it settles. */
  follow(): Promise<void>;
  /** Opens a page and answers its target. */
  open(url: string): Promise<string>;
  close(view: PageView): Promise<unknown>;
  /** One more session for the browser as a whole, beside the client's first one. */
  addSession(): string;
  endSession(sessionId: string): Promise<void>;
  /** `asker` is the browser session that will hear of the end. */
  attach(view: PageView, asker: string): Promise<string>;
  describe(view: PageView): Promise<object>;
  version(): Promise<object>;
}

export type BrowserCall = (host: BrowserHost, params: Params, asker: string) => unknown;

const BROWSER = { targetId: 'browser', type: 'browser', title: '', url: '', attached: true };

export const browserCalls: Partial<Record<string, BrowserCall>> = {
  'Browser.getVersion': (host) => host.version(),
  // Downloads are the application's business, whoever begins them.
  'Browser.setDownloadBehavior': () => {},
  'Target.setDiscoverTargets': () => {},
  'Target.setAutoAttach': (host, { autoAttach }) => (autoAttach ? host.follow() : undefined),
  'Target.getTargetInfo': async (host, { targetId }) => ({
    targetInfo: targetId === undefined ? BROWSER : await host.describe(host.byTarget(targetId)),
  }),
  'Target.getTargets': async (host) => ({ targetInfos: await Promise.all(host.offered.map(host.describe)) }),
  'Target.attachToBrowserTarget': (host) => ({ sessionId: host.addSession() }),
  'Target.attachToTarget': async (host, { targetId }, asker) => ({
    sessionId: await host.attach(host.byTarget(targetId), asker),
  }),
  'Target.detachFromTarget': (host, { sessionId }) => host.endSession(String(sessionId)),
  'Target.createTarget': async (host, { url }) => ({ targetId: await host.open(String(url ?? '')) }),
  'Target.closeTarget': async (host, { targetId }) => {
    await host.close(host.byTarget(targetId));
    return { success: true };
  },
};
