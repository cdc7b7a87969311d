import { render } from 'preact';
import type { WorkspaceStreamDeltaFeature } from '../../../contracts/tasks/conversation/workspace-stream-delta.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { StreamingAnswerBody } from './message/streaming-answer-body.tsx';

export const workspaceStreamDelta: WorkspaceStreamDeltaFeature = {
  render(element, { markdownHtml }) {
    if (element) flushSync(() => render(<StreamingAnswerBody html={markdownHtml} />, element));
  },
  unmount(element) {
    if (element) render(null, element);
  },
};
