import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import type { Voice } from './contract.ts';
import { createVoice } from './voice.ts';

export const preferences = {
  switches: { dictationEnabled: true, wakeWordEnabled: false },
} satisfies AreaPreferences;

export function create(host: Host): HostArea<Voice> {
  const { service, connect, start, stop } = createVoice(host);
  return {
    service,
    connect,
    start: { afterPage: [{ run: start, warning: 'The voice assistant is only there in the window.' }] },
    stop,
  };
}
