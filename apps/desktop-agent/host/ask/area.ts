import { type AreaPreferences, matching } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';
import { initializeAskPreferences, validFloatingPlacement } from './ask-preferences.ts';

export const preferences = {
  texts: {
    browserAssistantOpen: {},
    askPanelPosition: { accept: matching(/^(?:left|right)$/), announced: true },
    askPanelLayout: { accept: matching(/^(?:docked|floating)$/), announced: true },
    askPanelTransparency: { accept: matching(/^(?:\d|[1-4]\d|50)$/), announced: true },
    askFloatingPlacement: { accept: (text) => (validFloatingPlacement(text) ? text : undefined) },
    askIntroductionSeen: { announced: true },
  },
  initialize: initializeAskPreferences,
} satisfies AreaPreferences;

export function create(): HostArea {
  return {};
}
