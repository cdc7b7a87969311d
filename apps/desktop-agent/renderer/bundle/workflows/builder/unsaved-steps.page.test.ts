import { afterEach, expect, test, vi } from 'vitest';
import type { ListedSkill } from '#shared/skills/contract.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';

afterEach(() => vi.unstubAllGlobals());

const send: ListedSkill = { id: 'mail.send', name: 'Send' };

async function openPage() {
  vi.resetModules();
  const page = await import('./unsaved-steps.ts');
  await page.takeUpUnsaved(Promise.resolve([send]));
  return page;
}

test('an automation that is not saved outlives its page until it is cancelled', async () => {
  let kept: UnsentFieldTexts = {};
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields: (_: string, fields: UnsentFieldTexts) => (kept = fields),
    readUnsentFields: async () => ({ ok: true, fields: kept }),
  });
  const first = await openPage();
  const steps = [first.emptyStep(), { ...first.emptyStep(), skill: send, mappings: { to: 'input:to' } }];
  first.unsaved.patch({ name: 'Weekly mail', steps });

  const next = await openPage();
  expect(next.unsaved.snapshot()).toEqual({ name: 'Weekly mail', steps });
  expect(steps.map(({ id }) => id)).not.toContain(next.emptyStep().id);
  next.forgetUnsaved();
  expect((await openPage()).unsaved.snapshot()).toMatchObject({ name: '', steps: [{ mappings: {} }] });
});
