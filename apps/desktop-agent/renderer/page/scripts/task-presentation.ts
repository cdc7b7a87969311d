import { publish } from '../publish.ts';
import { taskPresentation } from '../turns/task-presentation.ts';

publish('OrvanTaskPresentation', taskPresentation);
