import type { WorkflowInspectorFeature, WorkflowLibraryFeature } from './library.ts';
import type { WorkflowRecordingFeature } from './recording-card.ts';
import type { TaskChatRecordingFeature } from './task-chat-recording.ts';

/** Automations: library, builder, inspector, recording and runs. */
export interface WorkflowsContract {
  features: {
    workflows: WorkflowLibraryFeature;
    workflowInspector: WorkflowInspectorFeature;
    workflowRecordingFeature: WorkflowRecordingFeature;
    taskChatRecording: TaskChatRecordingFeature;
  };
  surfaces: {
    taskChatRecording: 'teach';
  };
}
