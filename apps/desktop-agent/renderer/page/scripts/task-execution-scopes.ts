import { publish } from '../publish.ts';
import { TaskExecutionScopes } from '../turns/task-execution-scopes.ts';

publish('OrvanTaskExecutionScopes', { TaskExecutionScopes });
