import type { Disposer, PageLifetime, PageLifetimeFeature } from '../../contracts/core/page-lifetime.ts';

/** Collects what a page must let go of, and lets go of it once, when the page is gone for good. */
export function createPageLifetime(target: EventTarget): PageLifetime {
  const disposers = new Set<Disposer>();
  let hasEnded = false;

  function dispose(): void {
    if (hasEnded) return;
    hasEnded = true;
    target.removeEventListener('pagehide', endWithPage);
    const failures: unknown[] = [];
    for (const disposer of disposers) {
      try {
        disposer();
      } catch (failure) {
        failures.push(failure);
      }
    }
    disposers.clear();
    if (failures.length > 0) throw new AggregateError(failures, 'Page lifetime disposal failed');
  }

  function endWithPage(event: Event): void {
    // A kept page may be shown again and needs all it has.
    if (!(event as PageTransitionEvent).persisted) dispose();
  }

  function add(disposer: Disposer): Disposer {
    if (typeof disposer !== 'function') throw new TypeError('Page lifetime disposer must be a function');
    if (hasEnded) {
      disposer();
      return () => {};
    }
    disposers.add(disposer);
    return () => {
      disposers.delete(disposer);
    };
  }

  const lifetime: PageLifetime = {
    add,
    listen(emitter, type, listener, options) {
      const handler = listener as (event: Event) => void;
      emitter.addEventListener(type, handler, options);
      const remove = () => emitter.removeEventListener(type, handler, options);
      const forget = add(remove);
      return () => {
        forget();
        remove();
      };
    },
    observe(observer, observed, options) {
      observer.observe(observed as never, options as never);
      add(() => observer.disconnect());
      return observer;
    },
    dispose,
  };

  target.addEventListener('pagehide', endWithPage);
  return Object.freeze(lifetime);
}

export const pageLifetime: PageLifetimeFeature = { create: createPageLifetime };
