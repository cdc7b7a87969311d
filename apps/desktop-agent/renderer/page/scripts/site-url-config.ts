import { publish } from '../publish.ts';
import { createSiteUrlConfig } from '../utilities/site-url-config.ts';

publish(
  'OrvanSiteUrlConfig',
  createSiteUrlConfig(() => window.OrvanApi?.request ?? window.fetch?.bind(window)),
);
