import { type RuntimeArea, vacant } from '../area.ts';
import { noTaskAnalytics } from '../hosted/analytics/task-analytics.ts';

export function create(): RuntimeArea {
  return {
    turn: { taskAnalytics: noTaskAnalytics, taskUsage: { recordAcceptedTask() {} } },
    routes: [
      { step: 2, name: 'browserOpenUsage', create: vacant },
      { step: 28, name: 'localUsage', create: vacant },
    ],
  };
}
