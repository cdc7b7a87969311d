import type { Page, Request } from 'playwright-core';

import { inFrames } from '../safety/bounded-read.ts';
import { wasPressedLast } from '../targets/field-state.in-page.ts';
import { habitOf, isMutation, savingOf } from './request-content.ts';

/** What a page sends by itself. It may also do so after an input. */
export function createPageHabits(page: Page) {
  const sendings = new Set<string>();
  /** What it has saved while nothing was pressed. */
  const savings = new Set<string>();

  /** Learns a habit of the page. What somebody has pressed is none. */
  async function learn(habits: Set<string>, habit: string, request: Request): Promise<void> {
    if (request.isNavigationRequest()) return;
    const answers = await inFrames(page, (frame) => frame.evaluate(wasPressedLast));
    if (!answers.includes(true)) habits.add(habit);
  }

  return {
    learnSending: (request: Request) => learn(sendings, habitOf(request), request),
    learnSaving: (request: Request) => learn(savings, savingOf(request), request),
    isSending: (request: Request) => sendings.has(habitOf(request)) && !isMutation(request),
    isSaving: (request: Request) => savings.has(savingOf(request)),
    /** Tells later whether a request is one that the page has sent by itself until now. */
    asKnown(): (request: Request) => boolean {
      const known = new Set(sendings);
      return (request) => known.has(habitOf(request));
    },
  };
}
