const PLACEHOLDERS = Object.entries({
  '{{BRAND_NAME}}': 'brandName',
  '{{BRAND_DOMAIN}}': 'brandDomain',
  '{{BRAND_SUPPORT_EMAIL}}': 'brandSupportEmail',
  '{{BRAND_HELLO_EMAIL}}': 'brandHelloEmail',
});

/** Fills the product's name and addresses into a text of the interface. */
export function brandText(value: unknown): string {
  const brand = globalThis.document?.documentElement.dataset ?? {};
  return PLACEHOLDERS.reduce(
    (text, [placeholder, attribute]) => text.replaceAll(placeholder, () => brand[attribute] || placeholder),
    String(value),
  );
}
