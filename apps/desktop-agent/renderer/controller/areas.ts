import { askArea } from './ask/area.ts';
import { autofillArea } from './autofill/area.ts';
import { browserImportArea } from './browser-import/area.ts';
import { castingArea } from './casting/area.ts';
import { downloadsArea } from './downloads/area.ts';
import { homeArea } from './home/area.ts';
import { installationArea } from './installation/area.ts';
import { integrationsArea } from './integrations/area.ts';
import { jobsArea } from './jobs/area.ts';
import { meetingsArea } from './meetings/area.ts';
import { onboardingArea } from './onboarding/area.ts';
import type { ControllerArea } from './page-parts.ts';
import { pageToolsArea } from './page-tools/area.ts';
import { passwordsArea } from './passwords/area.ts';
import { permissionsArea } from './permissions/area.ts';
import { privacyArea } from './privacy/area.ts';
import { providersArea } from './providers/area.ts';
import { settingsArea } from './settings/area.ts';
import { skillsArea } from './skills/area.ts';
import { groundArea } from './start/area.ts';
import { tabsArea } from './tabs/area.ts';
import { tasksArea } from './tasks/area.ts';
import { usageArea } from './usage/area.ts';
import { voiceArea } from './voice/area.ts';
import { windowsArea } from './windows/area.ts';
import { workflowsArea } from './workflows/area.ts';
import { writingArea } from './writing/area.ts';

/** Every area of the controller, in the order in which they start. */
export const CONTROLLER_AREAS: readonly ControllerArea[] = [
  groundArea,
  windowsArea,
  tabsArea,
  tasksArea,
  homeArea,
  pageToolsArea,
  downloadsArea,
  permissionsArea,
  settingsArea,
  providersArea,
  integrationsArea,
  skillsArea,
  workflowsArea,
  askArea,
  privacyArea,
  passwordsArea,
  autofillArea,
  writingArea,
  voiceArea,
  castingArea,
  meetingsArea,
  usageArea,
  browserImportArea,
  onboardingArea,
  jobsArea,
  installationArea,
];
