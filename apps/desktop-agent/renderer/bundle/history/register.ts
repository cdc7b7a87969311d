/*
 * Registers four history features under the names by which the rest of the renderer finds them.
 * Most of the code is wiring: the imported functions are handed over as they are, and the menu
 * feature is assembled by spreading two factory results into one object. The factories for
 * persistence and restoring are passed on uncalled, so whoever looks them up creates the
 * instances.
 */
import { registerFeature, registry } from '../core/registry.ts';
import { createTaskOptionsMenu } from './menu/task-options-menu.tsx';
import { createTaskHistoryRestore } from './restore/create-task-history-restore.ts';
import { normalizeRestoredConversationHistory } from './restore/restored-conversation.ts';
import { compactHistoryResult } from './saving/compact-history-result.ts';
import { historySafeResult } from './saving/history-safe-result.ts';
import { migrateLegacyTaskHistory, readLegacyTaskHistory } from './saving/legacy-task-history.ts';
import { pageContext } from './saving/page-context.ts';
import { redactSensitiveWorkflowHistory } from './saving/redact-workflow-history.ts';
import { createTaskHistoryPersistence } from './saving/task-history-persistence.ts';
import { createTaskHistorySaves } from './saving/task-history-saves.ts';
import { taskOutput } from './saving/task-output.ts';

/**
 * The toast feature is looked up when a message arrives, not here, so it may register later;
 * without it the message is dropped.
 */
const saves = createTaskHistorySaves((message) => registry.getFeature('toast')?.show(message));

registerFeature('taskHistoryMenu', {
  pageContext,
  ...createTaskOptionsMenu(document),
  historySafeResult,
  compactHistoryResult,
  redactSensitiveWorkflowHistory,
  readLegacyTaskHistory,
  ...saves,
  // Bound to the save function of this same `saves` object, so callers supply only the API
  // request.
  migrateLegacyTaskHistory: (apiRequest) => migrateLegacyTaskHistory(apiRequest, saves.saveTaskHistory),
});
registerFeature('taskHistoryPersistence', { create: createTaskHistoryPersistence });
registerFeature('taskOutput', taskOutput);
registerFeature('taskHistoryRestore', { createTaskHistoryRestore, normalizeRestoredConversationHistory });
