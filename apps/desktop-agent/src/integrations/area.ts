import { type RuntimeArea, vacant } from '../area.ts';
import { noGoogleApps } from './google-apps.ts';

export function create(): RuntimeArea {
  return {
    turn: { googleApps: noGoogleApps },
    routes: [
      { step: 3, name: 'googleWorkspaceSite', create: vacant },
      { step: 4, name: 'codexConnection', create: vacant },
      { step: 6, name: 'googleCalendarCallback', create: vacant },
      { step: 10, name: 'integrationStatus', create: vacant },
      { step: 11, name: 'calendarSnapshot', create: vacant },
      { step: 12, name: 'googleConnections', create: vacant },
      { step: 14, name: 'calendarConnection', create: vacant },
      { step: 34, name: 'jira', create: vacant },
      { step: 38, name: 'media', create: vacant },
    ],
  };
}
