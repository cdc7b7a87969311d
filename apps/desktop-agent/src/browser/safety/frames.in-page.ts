/**
 * Whether a frame has no document of its own yet. It holds nothing, and would never answer: its server is silent, or it
 * loads only when it comes near the viewport.
 */
export function isStillEmpty(owner: Node): boolean {
  return owner instanceof HTMLIFrameElement && owner.contentDocument?.body?.childElementCount === 0;
}

/** Whether a person could see the field, on the screen or by scrolling to it. Sites hide forms in many ways. */
export function canBeSeen(field: Element): boolean {
  if (field.closest('[inert]')) return false;
  if (!field.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false;
  let { left, top, right, bottom } = field.getBoundingClientRect();
  const cutTo = (box: { left: number; top: number; right: number; bottom: number }) => {
    [left, top] = [Math.max(left, box.left), Math.max(top, box.top)];
    [right, bottom] = [Math.min(right, box.right), Math.min(bottom, box.bottom)];
  };
  const isEmpty = () => right - left < 1 || bottom - top < 1;

  let isFixed = false;
  for (let element: Element | null = field; element; ) {
    const { position, overflowX, overflowY, clipPath } = getComputedStyle(element);
    if (element !== field && element !== document.body && element !== document.documentElement) {
      const box = element.getBoundingClientRect();
      const isHidden = (overflow: string) => overflow === 'hidden' || overflow === 'clip';
      const scrolls = (overflow: string) => overflow === 'auto' || overflow === 'scroll';
      // What a scrolling box holds can be brought into it.
      if (scrolls(overflowX)) [left, right] = [box.left, box.right];
      if (scrolls(overflowY)) [top, bottom] = [box.top, box.bottom];
      cutTo({
        left: isHidden(overflowX) ? box.left : left,
        right: isHidden(overflowX) ? box.right : right,
        top: isHidden(overflowY) ? box.top : top,
        bottom: isHidden(overflowY) ? box.bottom : bottom,
      });
    }
    if (isEmpty() || /inset\((?:50|100)%/.test(clipPath)) return false;
    isFixed ||= position === 'fixed';
    const root = element.getRootNode();
    element =
      element.assignedSlot ?? element.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  }

  if (isFixed) cutTo({ left: 0, top: 0, right: innerWidth, bottom: innerHeight });
  else {
    const { scrollWidth, scrollHeight } = document.documentElement;
    // Many pages keep drawers beside them, and let nobody scroll there.
    const staysPut = [document.documentElement, document.body].some((element) =>
      ['hidden', 'clip'].includes(getComputedStyle(element).overflowX),
    );
    cutTo({
      left: -scrollX,
      top: -scrollY,
      right: staysPut ? innerWidth : Math.max(scrollWidth, innerWidth) - scrollX,
      bottom: Math.max(scrollHeight, innerHeight) - scrollY,
    });
  }
  return !isEmpty();
}

/** Whether a person could see one of the fields. Where it may be there, a sign-in beside other work doesn't count. */
export function showsSecrets(
  canBeSeen: (field: Element) => boolean,
  fields: Element[],
  mayShowSignIn: boolean,
): boolean {
  const typed = `textarea, input:not(${['hidden', 'checkbox', 'radio', 'submit', 'button', 'image', 'search']
    .map((type) => `[type="${type}" i]`)
    .join()})`;

  function isSignInBeside(field: Element): boolean {
    const isPassword = field.matches(
      '[type="password" i]:not([autocomplete~="new-password" i], [autocomplete~="one-time-code" i], [autocomplete*="cc-" i])',
    );
    const head = field.closest('header, nav, [role="banner"], [role="navigation"]');
    const box = (field as HTMLInputElement).form ?? head;
    if (!isPassword || !box || [...box.querySelectorAll(typed)].filter(canBeSeen).length > 2) return false;
    if (head && !head.closest('main, [role="main"], dialog, [role="dialog"]')) return true;
    const others = [...document.querySelectorAll(typed)].filter(
      (other) => !box.contains(other) && !other.matches('[type="password" i]') && canBeSeen(other),
    );
    return others.length > 1 || others.some((other) => other.matches('textarea'));
  }

  return fields.some((field) => canBeSeen(field) && !(mayShowSignIn && isSignInBeside(field)));
}
