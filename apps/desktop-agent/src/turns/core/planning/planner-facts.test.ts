import { expect, test } from 'vitest';

import { createFakePage, createFakeRuntime } from '../../../testing/fake-browser.ts';
import type { AgentTurnOptions } from '../types.ts';
import { plannerFacts } from './planner-facts.ts';

test('the planner hears of a file on this machine only while it is on screen, and by the name that the person sees', () => {
  const served = (path: string) => `http://${'0f'.repeat(16)}.localhost:4000${path}`;
  const pages = ['https://shop.example/', served('/home/ada/manual.pdf'), served('/home/ada/letter.html')];
  const runtime = createFakeRuntime(pages.map((url) => createFakePage(url)));
  const tabsFor = (activeBrowserUrl: string) => {
    const turn: Partial<AgentTurnOptions> = {
      conversationAttachments: [],
      savedWorkflows: [],
      activeBrowserUrl,
    };
    return plannerFacts(runtime, turn as AgentTurnOptions, []).openTabs;
  };
  const manual = 'file:///home/ada/manual.pdf';
  expect(tabsFor('https://shop.example/')).toEqual([{ url: 'https://shop.example/', active: true }]);
  expect(tabsFor(manual)).toEqual([
    { url: 'https://shop.example/', active: false },
    { url: manual, active: true },
  ]);
});
