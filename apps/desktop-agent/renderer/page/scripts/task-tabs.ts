import { taskAddress } from '#shared/tasks/task-address.ts';
import { publish } from '../publish.ts';
import { TaskTabs } from '../workspace/task-tabs.ts';

publish('OrvanTaskTabs', { TaskTabs, url: taskAddress });
