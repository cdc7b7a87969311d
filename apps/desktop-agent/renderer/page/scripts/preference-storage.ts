import { createPreferenceStorage } from '../preferences/preference-storage.ts';
import { publish } from '../publish.ts';

publish('OrvanPreferenceStorage', createPreferenceStorage(window.localStorage, window.orvanBrowser));
