import { publish } from '../publish.ts';
import { BrowserSurfaceController } from '../workspace/browser-surface.ts';

publish('OrvanBrowserSurface', { BrowserSurfaceController });
