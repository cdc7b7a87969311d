import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';
import { firstField } from '../../page/start/early-typing.ts';
import { focusBehindText } from '../../page/utilities/focus-behind-text.ts';

/** Lets the user type as soon as the page takes input, unless they have gone somewhere else by then. */
export function focusOnceUsable(app: HTMLElement | null, lifetime: PageLifetime): void {
  if (!app) return;
  const focus = () => {
    if (document.activeElement !== document.body) return;
    const field = firstField();
    if (field) focusBehindText(field, { preventScroll: true });
  };
  if (!app.inert) focus();
  const observer = new MutationObserver(() => {
    if (app.inert) return;
    observer.disconnect();
    focus();
  });
  lifetime.observe(observer, app, { attributeFilter: ['inert'] });
}
