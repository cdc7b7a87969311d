/**
 * The first address that stands nowhere in what was told. Asked to write to Eva, small models make one up for her, such
 * as eva@example.com, and whoever has that would get the mail.
 */
export function madeUpAddress(people: readonly string[], told: unknown): string | undefined {
  // Whoever speaks says "eva at example dot com".
  const known = JSON.stringify(told)
    .toLowerCase()
    .replace(/\s+(?:dot|punkt|punto|point)\s+/g, '.')
    .replace(/\s+(?:at|ät|arroba|arobase|chiocciola)\s+/g, '@');
  return people.find((one) => one.includes('@') && !known.includes(one.trim().toLowerCase()));
}
