import { type Runtime, type RuntimeArea, vacant } from '../area.ts';
import { createGoogle, type Google } from './google/google.ts';
import { createIntegrationStatusRoute } from './status-route.ts';

export interface Integrations {
  readonly google: Google;
}

export function create(runtime: Runtime): RuntimeArea<Integrations> {
  const google = createGoogle(runtime);
  return {
    service: { google: google.service },
    turn: { googleApps: google.googleApps },
    executors: google.executors,
    routes: [
      ...google.routes,
      { step: 4, name: 'codexConnection', create: vacant },
      { step: 10, name: 'integrationStatus', create: createIntegrationStatusRoute },
      { step: 34, name: 'jira', create: vacant },
      { step: 38, name: 'media', create: vacant },
    ],
  };
}
