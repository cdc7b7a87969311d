export { createGuidingAgentTask, settingsAgentResult } from './settings-agent-task.ts';
