import { type RuntimeArea, vacant } from '../area.ts';
import { noConnectedProviders } from './connected-providers.ts';

export function create(): RuntimeArea {
  return {
    turn: { connectedProviders: noConnectedProviders },
    routes: [
      { step: 1, name: 'genericApiConnections', create: vacant },
      { step: 3, name: 'domainMcp', create: vacant },
      { step: 5, name: 'providerConnection', create: vacant },
      { step: 22, name: 'providerFormats', create: vacant },
    ],
  };
}
