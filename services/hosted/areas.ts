import type { ServicesOf } from '#shared/areas.ts';
import * as home from './home/area.ts';
import * as installation from './installation/area.ts';
import * as jobs from './jobs/area.ts';
import * as onboarding from './onboarding/area.ts';
import * as privacy from './privacy/area.ts';
import * as providers from './providers/area.ts';
import * as skills from './skills/area.ts';
import * as usage from './usage/area.ts';
import * as voice from './voice/area.ts';
import * as workflows from './workflows/area.ts';

/** Every area that the service has something for. */
export const HOSTED_AREAS = Object.freeze({
  home,
  providers,
  skills,
  workflows,
  privacy,
  voice,
  usage,
  onboarding,
  jobs,
  installation,
});

/** Each area's service, as its contract describes it. */
export type HostedAreas = ServicesOf<typeof HOSTED_AREAS>;
