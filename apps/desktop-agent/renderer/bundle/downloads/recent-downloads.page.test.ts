import { expect, onTestFinished, test, vi } from 'vitest';
import type { DownloadRecord } from '#shared/downloads/contract.ts';
import { createRecentDownloads } from './recent-downloads.ts';

test('the list opens for a change of state, closes by itself, and stays closed once the person has seen it', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const list = createRecentDownloads({ loadHistory: async () => [], hasRoom: () => true });
  const running = { id: 'a', sourceId: 'tab', filename: 'a.zip', state: 'progressing' } as DownloadRecord;
  const openedBy = () => list.snapshot().openedBy;

  list.hear(running);
  expect(openedBy()).toBe('itself');
  vi.advanceTimersByTime(5_000);
  list.hear({ ...running, receivedBytes: 1 });
  expect(openedBy()).toBeNull();

  list.hear({ ...running, state: 'completed' });
  list.setHovered(true);
  vi.advanceTimersByTime(60_000);
  expect(list.snapshot()).toMatchObject({ openedBy: 'itself', justCompleted: true });
  list.giveWay();
  expect(openedBy()).toBeNull();
  list.sourceReturned('tab');
  expect(openedBy()).toBe('itself');
  list.close();
  list.sourceReturned('tab');
  expect(openedBy()).toBeNull();
});
