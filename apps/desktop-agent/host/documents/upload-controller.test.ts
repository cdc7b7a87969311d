import { expect, onTestFinished, test, vi } from 'vitest';
import type { ListedDocument } from '#shared/documents/contract.ts';
import { createDocumentUploadController, type UploadTarget } from './upload-controller.ts';

test('the website’s own picker opens when the AI is slow to say what a field asks for', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const controller = createDocumentUploadController({
    enabled: () => true,
    list: async () => [{ filename: 'cv.pdf', documentType: 'resume' } as ListedDocument],
    inspect: () => new Promise(() => {}),
    resolve: vi.fn(),
    preview: vi.fn(),
    createReview: vi.fn(),
  });
  const answered = vi.fn();
  const target = { root: '', field: { accept: '' }, evidence: {}, isCurrent: () => true };
  void controller.open(target as unknown as UploadTarget).then(answered);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(answered).toHaveBeenCalledWith({ fallback: true });
});
