// Links that another program opens, such as `mailto:`. Each launch is confirmed by the person; nothing is remembered.
import { hasUserInfo, parseWebUrl } from '#shared/web/web-url.ts';
import type { Dialogs, ShellWindow, System } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { type GetContext, isSamePlace, watchDocument } from './page-context.ts';

const LONGEST_ADDRESS = 8192;
const LONGEST_NAME = 160;

/**
 * The schemes that no other program gets: the browser's own, and those that reach unsafe functions of the
 * system.
 */
const BLOCKED_EXTERNAL_SCHEMES = new Set(
  `http: https: file: data: javascript: blob: about: chrome: chrome-extension: devtools: view-source: orvanta:
  shell: cmd: powershell: ms-msdt: search-ms: afp: applescript: disk: disks: hcp: ie.http: mk: ms-help: nntp: res:
  vbscript: vnd.ms.radio: filesystem: isolated-app:`.split(/\s+/),
);

export function externalAppTarget(
  url: string,
): { readonly scheme: string; readonly url: string } | undefined {
  if (url.length > LONGEST_ADDRESS || /[\0- \x7f"<>`\\]/.test(url)) return undefined;
  const protocol = URL.parse(url)?.protocol ?? '';
  // A single letter is a drive.
  if (protocol.length <= 2 || BLOCKED_EXTERNAL_SCHEMES.has(protocol) || protocol.startsWith('local+'))
    return undefined;
  return { scheme: protocol.slice(0, -1), url };
}

export function createExternalAppPermissionController(parts: {
  readonly getContext: GetContext;
  readonly system: Pick<System, 'applicationNameFor' | 'openUrl'>;
  readonly dialogs: Pick<Dialogs, 'message'>;
}) {
  const { getContext, system, dialogs } = parts;
  let isPending = false;

  /** For a link of a page's top document. True when it was handed to the system. */
  async function request(tab: Tab, url: string): Promise<boolean> {
    const target = externalAppTarget(url);
    const source = tab.currentUrl;
    const site = parseWebUrl(source);
    const context = getContext(tab);
    if (isPending || !target || !site || hasUserInfo(site) || !context?.presented) return false;
    using document = watchDocument(tab, true);
    const { signal } = document;
    /**
     * The revision of the tab area, by which a change of it is noticed. Undefined once the page that asked is no longer
     * the one on the screen.
     */
    const revision = () => {
      const now = getContext(tab);
      const isThere = !signal.aborted && tab.currentUrl === source && isSamePlace(context, now);
      return isThere && now.presented ? now.revision : undefined;
    };

    isPending = true;
    try {
      const application = (await system.applicationNameFor(target.scheme)).slice(0, LONGEST_NAME);
      const launch = { origin: site.origin, scheme: target.scheme, application };
      const asked = revision();
      if (asked === undefined || !(await confirm(context.owner, launch, signal))) return false;
      if (revision() !== asked) return false;
      return (await system.openUrl(url)).ok;
    } catch {
      return false;
    } finally {
      isPending = false;
    }
  }

  async function confirm(
    window: ShellWindow,
    { origin, scheme, application }: Readonly<Record<'origin' | 'scheme' | 'application', string>>,
    signal: AbortSignal,
  ): Promise<boolean> {
    const words = application
      ? {
          message: `Open ${application}?`,
          detail: `${origin} wants to open an external app using ${scheme}: links.`,
          buttons: ['Cancel', 'Open app'],
        }
      : {
          message: 'No application available',
          detail: `Install an application that handles ${scheme}: links, or use the website's browser option.`,
          buttons: ['OK'],
        };
    const title = 'Open external app?';
    const { button } = await dialogs.message({
      ...words,
      window,
      signal,
      title,
      kind: 'question',
      defaultButton: 0,
      cancelButton: 0,
    });
    return button === 1;
  }

  /**
   * Asks whether a new window may open another program. The engine doesn't say which frame wants it: it is
   * taken to be the one that has the focus.
   */
  async function requestForPopup(tab: Tab, url: string): Promise<boolean> {
    const isInFrame = await tab.view
      .evaluate(`document.activeElement?.matches('iframe, frame') === true`)
      .catch(() => true);
    return !isInFrame && request(tab, url);
  }

  return Object.freeze({ request, requestForPopup });
}
