import type { ConnectionPresentationFeature } from '../../../contracts/tasks/answers/result-features.ts';
import { classNames } from '../../core/controls/class-names.ts';
import { surfaceState } from '../../core/surface-state.ts';

const SERVICES = {
  calendar: ['calendar', 'Calendar'],
  gmail: ['gmail', 'Gmail'],
  drive: ['drive', 'Drive'],
  stripe: ['stripe', 'Stripe'],
  spotify: ['spotify', 'Spotify'],
  youtubeMusic: ['youtube-music', 'YouTube Music'],
} as const;

/** Tells the Connections page whether a service that is used through its website is signed in. */
export const connectionPresentation: ConnectionPresentationFeature = {
  setReadiness(service, isReady, { checking = false } = {}) {
    const [slug, label] = SERVICES[service];
    const controls = surfaceState('integrations');
    const status = isReady ? 'Ready' : 'Sign in to use';
    controls.patch(`${slug}-connection-status`, {
      children: checking ? 'Checking connection…' : status,
      className: classNames(isReady && 'is-connected', checking && 'is-checking'),
    });
    controls.patch(`connection-action-${service}`, {
      children: `${isReady ? 'Open' : 'Connect'} ${label}`,
      className: classNames(isReady && 'is-connected'),
    });
  },
};
