/** The text's runs of letters a to z and digits in lower case, joined by single hyphens. */
export function hyphenated(text: string): string {
  return (text.toLowerCase().match(/[a-z0-9]+/g) ?? []).join('-');
}
