export { GoogleConnections } from './google/google-connections.tsx';
