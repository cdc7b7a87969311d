import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createDocumentGate } from './document-gate.ts';
import type { LiveView } from './live-view.ts';
import { beginLoan } from './loans.ts';
import type { Leaving } from './questions.ts';

test('a page goes on to its next document once the keyboard that automation had there is back', async () => {
  const own = { window: {} };
  const openView = () => ({ own, state: { current: { focused: false } } }) as unknown as LiveView;
  const [page, persons] = [openView(), openView()];
  const goOn = (live: LiveView) => {
    const answer = { url: 'http://site/next', status: 200, headers: [] };
    const isOn = createDocumentGate(live, {} as Leaving).judge(answer);
    return { isOn, isWaiting: () => Promise.race([isOn.then(() => false), sleep(50, true)]) };
  };

  const loan = beginLoan(page, persons);
  const [next, theirs] = [goOn(page), goOn(persons)];
  expect([await next.isWaiting(), await theirs.isWaiting()]).toEqual([true, false]);
  loan.end();
  await next.isOn;
});
