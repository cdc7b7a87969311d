import { publish } from '../publish.ts';
import { createSiteUrlConfig } from '../site-url-config.ts';

publish(
  'OrvanSiteUrlConfig',
  createSiteUrlConfig(() => window.OrvanApi?.request ?? window.fetch?.bind(window)),
);
