import { createApiClient } from '../api-client.ts';
import { publish } from '../publish.ts';

publish(
  'OrvanApi',
  createApiClient({ bridge: () => window.__orvanApiBridge, fetch: window.fetch.bind(window) }),
);
