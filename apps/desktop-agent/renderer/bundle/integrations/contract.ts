export { broadcastConnectionsChanged } from './connections-changed.ts';
