import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';

/**
 * Lets the runtime get its browser ready while the user still writes: the first turn would wait for it. Addresses and
 * single words need none.
 */
export function expectTurns(field: HTMLTextAreaElement | null, lifetime: PageLifetime): void {
  let isExpected = false;
  if (!field) return;
  lifetime.listen(field, 'input', () => {
    const isMessage = /\S\s+\S/.test(field.value);
    if (isMessage && !isExpected) {
      window.OrvanApi.request('/api/agent-turn/expect', { method: 'POST' }).catch(() => {});
    }
    isExpected = isMessage;
  });
}
