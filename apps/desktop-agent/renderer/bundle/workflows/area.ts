import type { WorkflowsContract } from '../../contracts/workflows/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { createWorkflowInspector } from './inspector/inspector-dialog.tsx';
import { createWorkflowLibrary } from './library/library-page.tsx';
import { createRecordingCards } from './recording-card.tsx';
import { createTaskChatRecording } from './task-chat-recording.tsx';

export const workflowsArea: BundleArea<WorkflowsContract> = {
  features: {
    workflows: () => createWorkflowLibrary(document.getElementById('workflows-root')),
    workflowInspector: createWorkflowInspector,
    workflowRecordingFeature: createRecordingCards,
    taskChatRecording: () => createTaskChatRecording(document.getElementById('task-chat-teach-root')),
  },
};
