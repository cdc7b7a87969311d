import type { ServicesOf } from '#shared/areas.ts';
import * as ask from './ask/area.ts';
import * as autofill from './autofill/area.ts';
import * as browser from './browser/area.ts';
import * as browserImport from './browser-import/area.ts';
import * as casting from './casting/area.ts';
import * as documents from './documents/area.ts';
import * as downloads from './downloads/area.ts';
import * as home from './home/area.ts';
import * as installation from './installation/area.ts';
import * as integrations from './integrations/area.ts';
import * as meetings from './meetings/area.ts';
import * as onboarding from './onboarding/area.ts';
import * as pageTools from './page-tools/area.ts';
import * as passwords from './passwords/area.ts';
import * as permissions from './permissions/area.ts';
import * as privacy from './privacy/area.ts';
import * as providers from './providers/area.ts';
import * as settings from './settings/area.ts';
import * as tabs from './tabs/area.ts';
import * as tasks from './tasks/area.ts';
import * as usage from './usage/area.ts';
import * as voice from './voice/area.ts';
import * as windows from './windows/area.ts';
import * as workflows from './workflows/area.ts';
import * as writing from './writing/area.ts';

/** Every area of the host. What they bring for the same moment happens in this order. */
export const HOST_AREAS = Object.freeze({
  windows,
  tabs,
  browser,
  tasks,
  pageTools,
  downloads,
  permissions,
  settings,
  documents,
  home,
  providers,
  integrations,
  workflows,
  ask,
  privacy,
  passwords,
  autofill,
  writing,
  voice,
  casting,
  meetings,
  usage,
  browserImport,
  onboarding,
  installation,
});

export type HostAreaName = keyof typeof HOST_AREAS;

/** Each area's service, as its contract describes it. */
export type HostAreas = ServicesOf<typeof HOST_AREAS>;
