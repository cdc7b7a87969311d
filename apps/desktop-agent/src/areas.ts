import type { ServicesOf } from '#shared/areas.ts';
import * as browser from './browser/area.ts';
import * as browserImport from './browser-import/area.ts';
import * as documents from './documents/area.ts';
import * as home from './home/area.ts';
import * as installation from './installation/area.ts';
import * as integrations from './integrations/area.ts';
import * as jobs from './jobs/area.ts';
import * as meetings from './meetings/area.ts';
import * as onboarding from './onboarding/area.ts';
import * as privacy from './privacy/area.ts';
import * as programs from './programs/area.ts';
import * as providers from './providers/area.ts';
import * as publishing from './publishing/area.ts';
import * as settings from './settings/area.ts';
import * as skills from './skills/area.ts';
import * as usage from './usage/area.ts';
import * as voice from './voice/area.ts';
import * as workflows from './workflows/area.ts';
import * as workspace from './workspace/area.ts';
import * as writing from './writing/area.ts';

/** Every area of the runtime. Their routes of one step are offered a call in this order. */
export const RUNTIME_AREAS = Object.freeze({
  browser,
  workflows,
  skills,
  integrations,
  documents,
  jobs,
  publishing,
  providers,
  programs,
  workspace,
  home,
  privacy,
  writing,
  voice,
  meetings,
  settings,
  usage,
  browserImport,
  onboarding,
  installation,
});

/** Each area's service, as its contract describes it. */
export type RuntimeAreas = ServicesOf<typeof RUNTIME_AREAS>;
