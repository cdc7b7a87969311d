import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';

/** Lets the user type as soon as the page takes input, unless they have gone somewhere else by then. */
export function focusOnceUsable(
  fields: readonly (HTMLElement | null)[],
  app: HTMLElement | null,
  lifetime: PageLifetime,
): void {
  if (!app) return;
  const focus = () => {
    if (document.activeElement !== document.body) return;
    fields.find((field) => field?.checkVisibility())?.focus({ preventScroll: true });
  };
  if (!app.inert) focus();
  const observer = new MutationObserver(() => {
    if (app.inert) return;
    observer.disconnect();
    focus();
  });
  lifetime.observe(observer, app, { attributeFilter: ['inert'] });
}
