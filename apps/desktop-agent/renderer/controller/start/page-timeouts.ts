import type { Disposer, PageLifetime } from '../../contracts/core/page-lifetime.ts';

export function createPageTimeouts(lifetime: PageLifetime) {
  return (callback: () => void, delay: number): Disposer => {
    const timer = setTimeout(() => {
      forget();
      callback();
    }, delay);
    const forget = lifetime.add(() => clearTimeout(timer));
    return () => {
      forget();
      clearTimeout(timer);
    };
  };
}
