import { isRecord, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { maskTypedSecrets } from '#shared/secrets/typed-secrets.ts';

const STORAGE_KEY = 'orvanta.typed-addresses';

/**
 * What stands in the address box for each tab. It outlasts the window's page, whose process may die at any moment; what is
 * private or secret doesn't.
 */
export class TypedAddresses extends Map<string, string> {
  readonly #isPrivate: (tabId: string) => boolean;

  constructor(isPrivate: (tabId: string) => boolean) {
    super();
    this.#isPrivate = isPrivate;
    const left = parseJson(sessionStorage.getItem(STORAGE_KEY) ?? '');
    for (const [tabId, text] of Object.entries(isRecord(left) ? left : {})) super.set(tabId, textOf(text));
  }

  override set(tabId: string, text: string): this {
    super.set(tabId, text);
    this.#keep();
    return this;
  }

  override delete(tabId: string): boolean {
    const isGone = super.delete(tabId);
    if (isGone) this.#keep();
    return isGone;
  }

  #keep(): void {
    const lasting = [...this].filter(([id, text]) => !this.#isPrivate(id) && maskTypedSecrets(text) === text);
    try {
      sessionStorage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(lasting)));
    } catch {
      // Then they last as long as the page.
    }
  }
}
