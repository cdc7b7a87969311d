import { render } from 'preact';
import type { TaskChatRecordingFeature } from '../../contracts/workflows/task-chat-recording.ts';
import { brandText } from '../core/brand-text.ts';
import { classNames } from '../core/controls/class-names.ts';
import { flushSync } from '../core/flush-sync.ts';
import { surfaceState } from '../core/surface-state.ts';
import { useSubscription } from '../core/use-subscription.ts';
import './task-chat-recording.css';

const TEACH = 'Record actions to teach {{BRAND_NAME}} a workflow';

/** The button in a task's header that starts and stops teaching. */
export function createTaskChatRecording(root: Element | null): TaskChatRecordingFeature {
  const surface = surfaceState('taskChatRecording');
  let teach: (() => unknown) | null = null;
  let isDisposed = false;

  if (root) flushSync(() => render(<TeachRecordingButton onPress={() => teach?.()} />, root));

  return {
    setTeachAvailable(isAvailable) {
      if (!isDisposed) surface.patch('teach', { available: Boolean(isAvailable) });
    },
    setTeachPresentation({ recording }) {
      if (!isDisposed) surface.patch('teach', { recording: Boolean(recording) });
    },
    setTeachHandler(handler) {
      if (isDisposed) return () => undefined;
      teach = handler;
      return () => {
        if (teach === handler) teach = null;
      };
    },
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      teach = null;
      if (root) render(null, root);
    },
  };
}

function TeachRecordingButton({ onPress }: { readonly onPress: () => void }) {
  const surface = surfaceState('taskChatRecording');
  const { available, recording } = useSubscription(
    (listener) => surface.subscribe('teach', listener),
    () => surface.get('teach'),
    [surface],
  );
  const isRecording = recording === true;
  const label = isRecording ? 'Stop recording' : brandText(TEACH);
  return (
    <button
      id="task-chat-teach"
      type="button"
      className={classNames(
        'task-chat-action ui-button ui-button--quiet ui-button--compact',
        isRecording && 'is-active',
      )}
      hidden={available !== true}
      aria-pressed={isRecording}
      aria-label={label}
      title={label}
      onClick={onPress}
    >
      <span className="task-chat-record-icon" aria-hidden="true">
        <span className="task-chat-record-dot" />
      </span>
      <span className="task-chat-record-label">{isRecording ? 'Recording' : 'Record'}</span>
    </button>
  );
}
