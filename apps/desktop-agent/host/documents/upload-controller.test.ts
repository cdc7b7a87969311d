import { expect, onTestFinished, test, vi } from 'vitest';
import type { ListedDocument } from '#shared/documents/contract.ts';
import { createDocumentUploadController, type UploadTarget } from './upload-controller.ts';

test.each([
  ['opens', true, { fallback: true }],
  ['stays away from who types elsewhere by then', false, { canceled: true }],
])(
  'when the AI is slow to say what a field asks for, the website’s own picker %s',
  async (_does, isAwaited, answer) => {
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
    const target = {
      root: '',
      field: { accept: '' },
      evidence: {},
      isCurrent: () => true,
      isAwaited: async () => isAwaited,
    };
    void controller.open(target as unknown as UploadTarget).then(answered);
    await vi.advanceTimersByTimeAsync(5_000);
    expect(answered).toHaveBeenCalledWith(answer);
  },
);
