import { randomBytes } from 'node:crypto';
import type { Automation, PageView } from '#shell/types/index.ts';

export interface PageAutomation {
  /** Where the runtime's automation reaches web pages; empty while it cannot. Whoever knows it can drive them. */
  readonly url: string;
  open(): Promise<void>;
}

export function createPageAutomation(options: {
  readonly automation: Automation;
  /** Null leaves it off. */
  readonly port: number | null;
  /** The application's own pages are nobody's to automate: they show settings, secrets and questions to the person. */
  readonly isOwnPage: (view: PageView) => boolean;
  /** Before an agent takes a page elsewhere: false when the person wants to keep what they typed there. */
  readonly mayLeave: (view: PageView) => boolean | Promise<boolean>;
  readonly close: (view: PageView) => Promise<unknown>;
}): PageAutomation {
  const { automation, port, isOwnPage, mayLeave, close } = options;
  let url = '';

  async function open(): Promise<void> {
    if (port === null) return;
    const secret = randomBytes(24).toString('base64url');
    const openAt = (wanted: number) =>
      automation.open({ port: wanted, secret, offers: (view) => !isOwnPage(view), mayLeave, close });
    // Nobody has looked whether the port is free, and the runtime is told the address anyway.
    const endpoint = await openAt(port).catch(() => openAt(0));
    url = endpoint.url;
  }

  return Object.freeze({
    open,
    get url() {
      return url;
    },
  });
}
