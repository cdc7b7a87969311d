import type { TaskPrivacySources } from '../../contracts/globals/task-privacy.ts';
import { publish } from '../publish.ts';
import { createTaskPrivacyController } from '../turns/task-privacy.ts';

publish('OrvanTaskPrivacy', {
  createTaskPrivacyController: (sources: TaskPrivacySources) =>
    createTaskPrivacyController(sources, window.OrvanRenderer.surfaceState),
});
