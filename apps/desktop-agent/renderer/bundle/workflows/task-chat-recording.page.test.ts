import { expect, it, vi } from 'vitest';
import { createTaskChatRecording } from './task-chat-recording.tsx';

it('shows the button only where something can be recorded, and calls whoever came last', () => {
  const root = document.createElement('div');
  const { setTeachAvailable, setTeachPresentation, setTeachHandler, dispose } = createTaskChatRecording(root);
  const button = () => root.querySelector('button');
  expect(button()?.hidden).toBe(true);
  setTeachAvailable(true);
  setTeachPresentation({ recording: true });
  expect([button()?.hidden, button()?.textContent, button()?.title]).toEqual([
    false,
    'Recording',
    'Stop recording',
  ]);

  const [first, second] = [vi.fn(), vi.fn()];
  const release = setTeachHandler(first);
  setTeachHandler(second);
  release();
  button()?.click();
  expect([first.mock.calls.length, second.mock.calls.length]).toEqual([0, 1]);
  dispose();
  expect(button()).toBeNull();
});
