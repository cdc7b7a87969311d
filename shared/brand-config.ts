import file from './brand.json' with { type: 'json' };

export interface Brand {
  readonly name: string;
  /** A bare host name, on which invitation and share links are built. */
  readonly domain: string;
  readonly supportEmail: string;
  readonly helloEmail: string;
  readonly environmentLabels?: Readonly<Record<string, string>>;
  readonly wakePhrases: readonly string[];
}

/** Who the product is. Nothing else in the code names it. */
export const brand: Brand = Object.freeze(file);
export const BRAND_NAME = brand.name;
export const BRAND_DOMAIN = brand.domain;

export function productNameForEnvironment(environment: string): string {
  const label = brand.environmentLabels?.[environment]?.trim();
  return label ? `${BRAND_NAME} ${label}` : BRAND_NAME;
}

/** Fills the brand's placeholders in a text or page; other double braces stay. */
export function renderBrandTemplate(value: unknown): string {
  return Object.entries(PLACEHOLDERS).reduce(
    (text, [placeholder, replacement]) => text.replaceAll(placeholder, () => replacement),
    String(value),
  );
}

const PLACEHOLDERS = {
  // Only for the logo, whose last letter has a colour of its own.
  '{{BRAND_WORDMARK}}': `${BRAND_NAME.slice(0, -1)}<span class="brand-wordmark-end">${BRAND_NAME.slice(-1)}</span>`,
  '{{BRAND_NAME}}': BRAND_NAME,
  '{{BRAND_DOMAIN}}': BRAND_DOMAIN,
  '{{BRAND_SUPPORT_EMAIL}}': brand.supportEmail,
  '{{BRAND_HELLO_EMAIL}}': brand.helloEmail,
};
