/** The items of a menu that can be chosen. */
export function menuItems(menu: Element): HTMLElement[] {
  const items = [...menu.querySelectorAll<HTMLElement>('[role^="menuitem"]:not(:disabled)')];
  // A whole menu may be asked before it is shown.
  return items.filter((item) => item.closest('[hidden]') === menu.closest('[hidden]'));
}

/** The item that a key leads to from the focused one. Undefined for a key that means something else. */
export function menuItemByKey(menu: Element, key: string): HTMLElement | undefined {
  const items = menuItems(menu);
  const current = items.indexOf(menu.ownerDocument.activeElement as HTMLElement);
  const reached: Readonly<Record<string, HTMLElement | undefined>> = {
    ArrowDown: items[(current + 1) % items.length],
    ArrowUp: items.at(Math.max(current, 0) - 1),
    Home: items[0],
    End: items.at(-1),
  };
  return reached[key];
}
