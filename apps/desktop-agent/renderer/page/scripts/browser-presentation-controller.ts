import { publish } from '../publish.ts';
import { BrowserPresentationController } from '../workspace/browser-presentation.ts';

publish('OrvanBrowserPresentation', { BrowserPresentationController });
