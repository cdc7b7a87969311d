/**
 * The letter or digit of a shortcut, on any keyboard. Where the layout writes no Latin letter or no digit there, it is
 * the one that the engine itself takes the key for: Ctrl and "с" copy, as Ctrl and "c" do. Self-contained: it also runs
 * in pages as source text.
 */
export function shortcutKey({
  key,
  keyCode,
  ctrlKey,
  altKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'keyCode' | 'ctrlKey' | 'altKey' | 'metaKey'>): string {
  if (!(ctrlKey || altKey || metaKey) || key.length !== 1 || /[a-z0-9]/i.test(key)) return key;
  const named = String.fromCharCode(keyCode);
  return /[A-Z0-9]/.test(named) ? named.toLowerCase() : key;
}
