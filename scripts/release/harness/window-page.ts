// The UI page of a running build, driven through its host alone: no debugging port is needed, and no window is shown.
import type { RunningHost } from './host.ts';
import { wait } from './wait.ts';

export interface WindowPage {
  /** Calls a function among the page's own scripts. It sees its argument and the page, nothing of the driver. */
  evaluate<Result, Argument = undefined>(
    script: (argument: Argument) => Result,
    ...argument: undefined extends Argument ? [] : [Argument]
  ): Promise<Awaited<Result>>;
  /** Waits until the function returns something true. */
  waitForFunction<Argument = undefined>(
    script: (argument: Argument) => unknown,
    argument: Argument,
    options?: Patience,
  ): Promise<void>;
  locator(selector: string): WindowLocator;
}

export interface WindowLocator {
  first(): WindowLocator;
  /** Waits until a person could click it. */
  click(options?: Patience): Promise<void>;
}

export interface Patience {
  readonly timeout?: number;
}

/** The account that a new profile gets by itself, and whether it is gone now. Of any other account nothing but flags. */
export type AnonymousAccountCheck =
  | { readonly anonymous: true; readonly deleted: boolean }
  | ({ readonly anonymous: false } & Partial<AccountFlags>);

interface AccountFlags {
  readonly ok: boolean;
  readonly connected: boolean;
  readonly emailPresent: boolean;
  readonly verified: boolean;
  readonly errorCode: unknown;
}

const CONDITION_MS = 45_000;
const CLICK_MS = 15_000;

/** The id of the first window that shows the UI. */
export async function findOwnedWindow(host: RunningHost): Promise<number> {
  const id = await host.run(({ shell }) => {
    const isOwn = (url: string) => url.startsWith('http://127.0.0.1:') && !url.includes('orvanta-document=');
    return shell.windows.all.find(({ state, page }) => !state.closed && isOwn(page.state.url))?.id;
  });
  if (id === undefined) throw new Error('Owned main window');
  return id;
}

export function windowPage(host: RunningHost, windowId: number): WindowPage {
  async function evaluate(script: (argument: never) => unknown, argument?: unknown): Promise<unknown> {
    const call = `(${script})(${JSON.stringify(argument ?? null)})`;
    return host.run(
      ({ shell }, asked: { readonly windowId: number; readonly call: string }) => {
        const window = shell.windows.all.find(({ id }) => id === asked.windowId);
        if (!window || window.state.closed) throw new Error('Owned main window closed');
        return window.page.evaluate(asked.call, { world: 'page' });
      },
      { windowId, call },
    );
  }

  const page: WindowPage = {
    evaluate: evaluate as WindowPage['evaluate'],
    async waitForFunction(script, argument, { timeout = CONDITION_MS } = {}) {
      const attempt = async () => {
        if (!(await evaluate(script, argument))) throw new Error('not yet');
      };
      await wait(attempt, 'Native shell condition', timeout);
    },
    locator(selector) {
      const locator: WindowLocator = {
        first: () => locator,
        click: ({ timeout = CLICK_MS } = {}) =>
          wait(() => page.evaluate(clickLikeAPerson, selector), 'Native Home control', timeout),
      };
      return locator;
    },
  };
  return Object.freeze(page);
}

function clickLikeAPerson(selector: string): void {
  const element = document.querySelector<HTMLElement>(selector);
  if (!element) throw new Error(`Nothing matches ${selector}`);
  const { left, top, width, height } = element.getBoundingClientRect();
  if (width === 0 || height === 0) throw new Error(`${selector} has no size`);
  if (getComputedStyle(element).visibility === 'hidden') throw new Error(`${selector} is hidden`);
  if (!element.contains(document.elementFromPoint(left + width / 2, top + height / 2)))
    throw new Error(`${selector} is covered`);
  element.click();
}

/**
 * Runs in the page. Deletes the account that the build has made for itself, and never one that is a person's: their
 * address stays in the page.
 */
export async function removeAnonymousAccount({
  detailed,
}: {
  readonly detailed: boolean;
}): Promise<AnonymousAccountCheck> {
  const answer = await (await window.OrvanApi.request('/api/account')).json();
  const account = answer.ok ? answer.account : undefined;
  if (account?.connected === true && account.primaryEmail === null && account.verified === false) {
    const removal = await window.OrvanApi.request('/api/release/access', { method: 'DELETE' });
    return { anonymous: true, deleted: (await removal.json()).ok === true };
  }
  if (!detailed) return { anonymous: false };
  return {
    anonymous: false,
    ok: answer.ok,
    connected: account?.connected === true,
    emailPresent: Boolean(account?.primaryEmail),
    verified: account?.verified === true,
    errorCode: answer.ok ? null : (answer.code ?? null),
  };
}
