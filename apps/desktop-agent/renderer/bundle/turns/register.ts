import { registerFeature } from '../core/registry.ts';
import { createAgentResponseStream } from './agent-response-stream.ts';
import { createTaskInlineApproval } from './approval/task-inline-approval.tsx';
import { createTaskInteractions } from './task-interactions.ts';

const card = createTaskInlineApproval(document.getElementById('task-inline-approval'));

registerFeature('agentResponseStreamController', { init: createAgentResponseStream });
registerFeature('taskInlineApproval', card);
registerFeature('taskInteractionController', { init: (sources) => createTaskInteractions(sources, card) });
