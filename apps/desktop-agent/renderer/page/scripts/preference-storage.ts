import { createPreferenceStorage } from '../preference-storage.ts';
import { publish } from '../publish.ts';

publish('OrvanPreferenceStorage', createPreferenceStorage(window.localStorage, window.orvanBrowser));
