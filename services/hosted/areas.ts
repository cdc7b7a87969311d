import type { ServicesOf } from '#shared/areas.ts';
import * as ask from './ask/area.ts';
import * as browser from './browser/area.ts';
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
import * as tasks from './tasks/area.ts';
import * as usage from './usage/area.ts';
import * as voice from './voice/area.ts';
import * as workflows from './workflows/area.ts';
import * as workspace from './workspace/area.ts';
import * as writing from './writing/area.ts';

/** Every area that the service has something for. */
export const HOSTED_AREAS = Object.freeze({
  browser,
  tasks,
  settings,
  documents,
  home,
  providers,
  integrations,
  skills,
  programs,
  workspace,
  workflows,
  ask,
  privacy,
  writing,
  voice,
  meetings,
  usage,
  onboarding,
  jobs,
  publishing,
  installation,
});

/** Each area's service, as its contract describes it. */
export type HostedAreas = ServicesOf<typeof HOSTED_AREAS>;
