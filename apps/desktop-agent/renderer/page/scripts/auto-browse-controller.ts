import { publish } from '../publish.ts';
import { createAutoBrowse } from '../voice/auto-browse/session.ts';

publish('OrvanAutoBrowseVoice', { create: createAutoBrowse });
