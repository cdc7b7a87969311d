import type { WorkflowsContract } from '../../contracts/workflows/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';
import { createTaskChatRecording } from './task-chat-recording.tsx';

export const workflowsArea: BundleArea<WorkflowsContract> = {
  features: {
    workflows: stub,
    workflowActions: stub,
    workflowComposer: stub,
    workflowData: stub,
    workflowExecution: stub,
    workflowInputs: stub,
    workflowInspector: stub,
    workflowInspectorController: stub,
    workflowLaunch: stub,
    workflowLibraryViewModel: stub,
    workflowRecordingFeature: stub,
    promotedWorkflows: stub,
    runComposedWorkflow: stub,
    sharedWorkflowReview: stub,
    taskWorkflowAuthoring: stub,
    taskChatRecording: () => createTaskChatRecording(document.getElementById('task-chat-teach-root')),
  },
};
