import { basename } from 'node:path';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import {
  isHomeDeepLink,
  parseAgentDeepLink,
  parseReferralDeepLink,
  parseWorkflowDeepLink,
} from '#shared/windows/app-links.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import { browserFileUrl } from '../../tabs/contract.ts';

/**
 * What the application was asked to open from outside: web addresses, local pages and its own links. Each waits until
 * a window's page can take it, and is then delivered once. The `queue…` operations answer
 * whether they accepted the value.
 */
export interface LaunchQueue {
  queueExternalUrl(value: string): boolean;
  queueExternalFile(value: string): boolean;
  queueHomeDeepLink(): void;
  queueWorkflowDeepLink(value: string): boolean;
  queueAgentDeepLink(value: string): boolean;
  queueReferralDeepLink(value: string): boolean;
  /** Whatever a launch's whole command line names behind the program and its folder. Tells the person what doesn't open. */
  queueCommandLine(args: readonly string[]): void;
  /** Delivers what waits, if that is possible now. */
  flushStartupNavigations(): void;
}

/** In the order of their delivery. */
const KINDS = ['address', 'home', 'workflow', 'agent', 'referral', 'refusal'] as const;

type Kind = (typeof KINDS)[number];
type Delivery = (window: ShellWindow) => void;

export function createLaunchQueue(parts: {
  /** The current window, if its page can be told where to go. */
  readonly readyWindow: () => ShellWindow | undefined;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
  readonly delivered: (window: ShellWindow) => void;
}): LaunchQueue {
  const { pushToWindow } = parts.events;
  const waiting = Object.fromEntries(KINDS.map((kind) => [kind, []])) as unknown as Record<Kind, Delivery[]>;

  function flushStartupNavigations(): void {
    const window = parts.readyWindow();
    if (!window) return;
    for (const kind of KINDS)
      for (const deliver of waiting[kind].splice(0)) {
        deliver(window);
        parts.delivered(window);
      }
  }

  function queueOf<Request>(
    kind: Kind,
    parse: (value: string) => Request | undefined,
    deliver: (window: ShellWindow, request: Request) => void,
  ) {
    return (value: string): boolean => {
      const request = parse(value);
      if (!request) return false;
      waiting[kind].push((window) => deliver(window, request));
      flushStartupNavigations();
      return true;
    };
  }

  const openAddress = (window: ShellWindow, url: string) =>
    pushToWindow(window, 'orvan-browser:external-url', url);
  const queueExternalUrl = queueOf('address', (value) => parseWebUrl(value)?.href, openAddress);
  const queueExternalFile = queueOf('address', browserFileUrl, openAddress);
  const queueWorkflowDeepLink = queueOf('workflow', parseWorkflowDeepLink, (window, link) =>
    pushToWindow(window, 'orvan-workflow:deep-link', link),
  );
  const queueAgentDeepLink = queueOf('agent', parseAgentDeepLink, (window, link) =>
    pushToWindow(window, 'orvan-agent:deep-link', link),
  );
  const queueReferralDeepLink = queueOf('referral', parseReferralDeepLink, (window, link) =>
    pushToWindow(window, 'orvan-referral:deep-link', link),
  );

  const queueRefusal = queueOf('refusal', String, (window, names) =>
    pushToWindow(
      window,
      'orvan-window:notice',
      `${BRAND_NAME} opens web addresses, and HTML and PDF files. It can’t open ${names}.`,
    ),
  );

  function queueHomeDeepLink(): void {
    waiting.home = [(window) => pushToWindow(window, 'orvan-browser:open-home')];
    flushStartupNavigations();
  }

  function queueHomeLink(value: string): boolean {
    if (!isHomeDeepLink(value)) return false;
    queueHomeDeepLink();
    return true;
  }

  function queueCommandLine(args: readonly string[]): void {
    let named = args.slice(2).filter((value) => value !== '' && !value.startsWith('-'));
    for (const queue of [
      queueExternalUrl,
      queueExternalFile,
      queueHomeLink,
      queueWorkflowDeepLink,
      queueAgentDeepLink,
      queueReferralDeepLink,
    ])
      named = named.filter((value) => !queue(value));
    if (named.length > 0) queueRefusal(named.map((value) => `“${shownName(value)}”`).join(', '));
  }

  return Object.freeze({
    queueExternalUrl,
    queueExternalFile,
    queueHomeDeepLink,
    queueWorkflowDeepLink,
    queueAgentDeepLink,
    queueReferralDeepLink,
    queueCommandLine,
    flushStartupNavigations,
  });
}

/** A file by its name alone, but an address whole: its end says nothing. */
function shownName(value: string): string {
  return /^(?!file:)[^/]+:\/\//i.test(value) ? value : basename(value) || value;
}

/** Queues a link to Home, an agent or a workflow that a page leads to. False for any other address. */
export function routeBrowserDeepLink(url: string, queue: LaunchQueue): boolean {
  if (!isHomeDeepLink(url)) return queue.queueAgentDeepLink(url) || queue.queueWorkflowDeepLink(url);
  queue.queueHomeDeepLink();
  return true;
}

/** Takes in an address that the system hands over. It may also be a referral or a web address. */
export function routeOpenedUrl(url: string, queue: LaunchQueue): boolean {
  return routeBrowserDeepLink(url, queue) || queue.queueReferralDeepLink(url) || queue.queueExternalUrl(url);
}
