import type { BrowserContext, Page } from 'playwright-core';

import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';

/** The channel over which the host is asked about its tabs. */
export type HostTransport = NonNullable<BrowserRuntime['host']>;

export interface Attachment {
  readonly host: HostTransport;
  /** The context of the runtime, shared or private, that lists the page. */
  readonly contextOf: (page: Page) => object | undefined;
}

const attachments = new WeakMap<BrowserContext, Attachment>();

/** Notes that the pages of this context are tabs of the host, so that a page alone is enough to ask about it. */
export function noteAttachment(context: BrowserContext, attachment: Attachment): void {
  attachments.set(context, attachment);
}

/** The host whose tab the page is. Null for a page of any other browser. */
export function hostOf(page: Page): HostTransport | null {
  return attachments.get(page.context())?.host ?? null;
}

/** What the page shares its context lock with. The library itself sees all tabs in one context. */
export function runtimeContextOf(page: Page): object {
  return attachments.get(page.context())?.contextOf(page) ?? page.context();
}
