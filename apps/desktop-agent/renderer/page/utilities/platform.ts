/** Whether the keys are a Mac's. */
export function isMac(): boolean {
  const platform = globalThis.window?.orvanBrowser?.platform;
  return platform ? platform === 'darwin' : /mac|iphone|ipad/i.test(globalThis.navigator?.platform ?? '');
}

/** A key with the command key, as menus and tooltips write it: "⌘⇧A" on a Mac, else "Ctrl+Shift+A". */
export function shortcutText(key: string, { shift = false } = {}): string {
  return isMac() ? `⌘${shift ? '⇧' : ''}${key}` : `Ctrl+${shift ? 'Shift+' : ''}${key}`;
}
