import { isRecord, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';

const STORAGE_KEY = 'orvanta.typed-addresses';

/**
 * What stands in the address box for each tab. It outlasts the window's page, whose process may die at any moment, and
 * that of a website's tab the application; what is private or secret doesn't.
 */
export class TypedAddresses extends Map<string, string> {
  /** The tabs for which the page knows better than the host. */
  readonly #known = new Set<string>();
  readonly #isPrivate: (tabId: string) => boolean;

  constructor(isPrivate: (tabId: string) => boolean) {
    super();
    this.#isPrivate = isPrivate;
    const left = parseJson(sessionStorage.getItem(STORAGE_KEY) ?? '');
    for (const [tabId, text] of Object.entries(isRecord(left) ? left : {})) super.set(tabId, textOf(text));
  }

  override set(tabId: string, text: string): this {
    super.set(tabId, text);
    this.#keep(tabId);
    return this;
  }

  bringBack(pages: readonly PageListEntry[]): void {
    for (const { id, typedAddress } of pages) {
      if (!typedAddress || this.#known.has(id)) continue;
      this.#known.add(id);
      if (!this.has(id)) super.set(id, typedAddress);
    }
  }

  override delete(tabId: string): boolean {
    const isGone = super.delete(tabId);
    if (isGone) this.#keep(tabId);
    return isGone;
  }

  #keep(tabId: string): void {
    const lasting = [...this].filter(([id, text]) => !this.#isPrivate(id) && maskMessage(text) === text);
    this.#known.add(tabId);
    void window.orvanBrowser?.keepTypedAddress?.(tabId, new Map(lasting).get(tabId) ?? '');
    try {
      sessionStorage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(lasting)));
    } catch {
      // Then they last as long as the page.
    }
  }
}
