import { expect, test, vi } from 'vitest';
import { editFeedback, feedbackDialog, feedbackForm } from './feedback-form.ts';

test('what was typed is there again when the same form is opened next, and in no other', async () => {
  vi.stubGlobal('OrvanApi', { json: async () => ({ ok: true }), request: async () => Response.json({}) });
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
});
