import { expect, test, vi } from 'vitest';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import { editFeedback, feedbackDialog, feedbackForm, sendFeedback } from './feedback-form.ts';

const policy = { maxDescriptionCharacters: 1000, maxAttachments: 0, maxTotalAttachmentBytes: 0 };

test('a message that only a local service has is not called sent, and stays', async () => {
  const receipt = { ok: true, policy, expiresAt: Number.POSITIVE_INFINITY, reachesSupport: false };
  vi.stubGlobal('OrvanApi', { json: async () => receipt, request: async () => Response.json({}) });
  await feedbackDialog.open({ taskFeedback: true });
  editFeedback({ description: 'It broke' });
  await sendFeedback();
  const { description, status, activity } = feedbackForm.snapshot();
  expect([description, status?.tone, activity]).toEqual(['It broke', 'error', 'editing']);
});

test('what was typed is there again when the same form is opened next, and in no other', async () => {
  const json = async () => ({ ok: true, policy, expiresAt: Number.POSITIVE_INFINITY });
  vi.stubGlobal('OrvanApi', { json, request: async () => Response.json({}) });
  const typed = () => feedbackForm.snapshot().comment;
  const about = (response: string) => feedbackDialog.open({ answerFeedback: true, response });
  await about('An answer');
  editFeedback({ comment: 'It is wrong' });
  // Another tab has come on screen.
  feedbackDialog.close();
  await about('An answer');
  expect([feedbackDialog.isOpen(), typed()]).toEqual([true, 'It is wrong']);
  await about('Another answer');
  expect(typed()).toBe('');
  await about('An answer');
  expect(typed()).toBe('It is wrong');

  editFeedback({ quality: 'helpful' });
  await sendFeedback();
  feedbackDialog.close();
  await about('An answer');
  expect([feedbackForm.snapshot().activity, typed()]).toEqual(['editing', '']);
});

test('what was written about an answer outlives the application, but not about a private one', async () => {
  const json = async () => ({ ok: true, policy, expiresAt: Number.POSITIVE_INFINITY });
  vi.stubGlobal('OrvanApi', { json, request: async () => Response.json({}) });
  const kept = new Map<string, UnsentFieldTexts>();
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields: (form: string, fields: UnsentFieldTexts) => void kept.set(form, fields),
    readUnsentFields: async (form: string) => ({ ok: true, fields: kept.get(form) ?? {} }),
  });
  await feedbackDialog.open({ contentReport: true, response: 'Secret', isPrivate: true });
  editFeedback({ comment: 'Private' });
  expect(kept.size).toBe(0);

  await feedbackDialog.open({ contentReport: true, response: 'An answer' });
  editFeedback({ comment: 'It is rude' });
  vi.resetModules();
  const next = await import('./feedback-form.ts');
  await next.feedbackDialog.open({ contentReport: true, response: 'Another answer' });
  expect(next.feedbackForm.snapshot().comment).toBe('');
  await next.feedbackDialog.open({ contentReport: true, response: 'An answer' });
  expect(next.feedbackForm.snapshot()).toMatchObject({ comment: 'It is rude', description: 'An answer' });
});
