import { publish } from '../publish.ts';
import { taskAddress } from '../workspace/task-address.ts';
import { TaskTabs } from '../workspace/task-tabs.ts';

publish('OrvanTaskTabs', { TaskTabs, url: taskAddress });
