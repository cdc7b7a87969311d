export { broadcastConnectionsChanged } from './connections-changed.ts';
export { ConnectionSetupCard } from './setup-card.tsx';
