export { offerSettingsPanel } from './panel/settings-panels.ts';
export { createGuidingAgentTask, settingsAgentResult } from './settings-agent-task.ts';
