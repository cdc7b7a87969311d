import type {
  BrowserExecutionStatusFeature,
  ExecutionStatusFlags,
} from '../../../../contracts/tabs/chrome/toolbar.ts';
import { Button } from '../../../core/controls/button.tsx';
import { classNames } from '../../../core/controls/class-names.ts';
import { mountStore } from '../../../core/mount.tsx';

interface Status extends Partial<ExecutionStatusFlags> {
  readonly title: string;
  readonly detail: string;
  readonly recording?: Pick<Status, 'title' | 'detail'>;
  readonly canDiscard?: boolean;
  readonly discard?: () => unknown;
}

const STARTING: Status = { title: 'Starting task', detail: 'Progress will appear here.' };

export function createExecutionStatus(): BrowserExecutionStatusFeature {
  const line = mountStore('browser-execution-status-root', STARTING, (status) => (
    <BrowserExecutionStatusLine {...status} />
  ));
  return Object.freeze<BrowserExecutionStatusFeature>({
    setText: (title, detail) => void line.patch({ title, detail }),
    setRecordingText: (title, detail) => void line.patch({ title, detail, recording: { title, detail } }),
    setFlags: (flags) => void line.patch(flags),
    setDiscardVisible: (canDiscard) => void line.patch({ canDiscard }),
    onDiscard: (discard) => void line.patch({ discard }),
  });
}

function BrowserExecutionStatusLine({ canDiscard, discard, recording, ...status }: Status) {
  const { title, detail, ...flags } = status.isWorkflowActive ? { ...status, ...recording } : status;
  const className = classNames(
    'browser-execution-status',
    flags.isTeaching && 'is-teaching',
    flags.isWorkflowActive && 'is-workflow-active',
    flags.isRecording && 'is-recording',
  );
  // A task's progress is read out in its conversation, where that is shown.
  const isOwnNews = flags.isChatClosed || flags.isTeaching || flags.isWorkflowActive || flags.isRecording;
  return (
    <div id="browser-execution-status" className={className} aria-live={isOwnNews ? 'polite' : 'off'}>
      <span className="browser-execution-marker" />
      <strong>{title}</strong>
      <small>{detail}</small>
      <Button type="button" id="browser-discard-recording" hidden={!canDiscard} onClick={() => discard?.()}>
        Discard
      </Button>
    </div>
  );
}
