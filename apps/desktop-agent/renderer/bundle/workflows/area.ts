import type { WorkflowsContract } from '../../contracts/workflows/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';
import { createRecordingCards } from './recording-card.tsx';
import { createAgentsRequestPanel } from './request-panel.tsx';
import { createTaskChatRecording } from './task-chat-recording.tsx';

export const workflowsArea: BundleArea<WorkflowsContract> = {
  features: {
    agentsRequestPanel: () =>
      createAgentsRequestPanel(document.getElementById('workflows-request-panel-root')),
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
    workflowRecordingFeature: createRecordingCards,
    promotedWorkflows: stub,
    runComposedWorkflow: stub,
    sharedWorkflowReview: stub,
    taskWorkflowAuthoring: stub,
    taskChatRecording: () => createTaskChatRecording(document.getElementById('task-chat-teach-root')),
  },
};
