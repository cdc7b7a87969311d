import type { OverlayOperations } from '../contracts/core/operations.ts';
import type { LocalAgentOperations } from '../contracts/tasks/operations.ts';
import type { AskParts } from './ask/area.ts';
import type { BrowserImportParts } from './browser-import/area.ts';
import type { HomeParts } from './home/area.ts';
import type { IntegrationsParts } from './integrations/area.ts';
import type { JobsParts } from './jobs/area.ts';
import type { OnboardingParts } from './onboarding/area.ts';
import type { ProvidersParts } from './providers/area.ts';
import type { SettingsParts } from './settings/area.ts';
import type { SkillsParts } from './skills/area.ts';
import type { GroundParts } from './start/area.ts';
import type { TabsParts } from './tabs/area.ts';
import type { TasksParts } from './tasks/area.ts';
import type { VoiceParts } from './voice/area.ts';
import type { WorkflowsParts } from './workflows/area.ts';

/** What the page is made of: the parts of all areas, and the two that several areas fill together. */
export interface PageParts
  extends GroundParts,
    TabsParts,
    TasksParts,
    HomeParts,
    SettingsParts,
    ProvidersParts,
    IntegrationsParts,
    SkillsParts,
    WorkflowsParts,
    AskParts,
    VoiceParts,
    BrowserImportParts,
    OnboardingParts,
    JobsParts {
  readonly overlays: OverlayOperations;
  readonly localAgents: LocalAgentOperations;
}

/** What an area brings to the page controller. Declaring it does no work. */
export interface ControllerArea<Parts = Partial<PageParts>> {
  /** The inner rooms of a large area, each declared like an area. */
  readonly rooms?: readonly ControllerArea[];
  /** Each is made when `page` is first asked for it. */
  readonly parts?: { readonly [Name in keyof Parts]: (page: PageParts) => Parts[Name] };
  /** The parts that listen or draw, and so cannot wait to be asked for. */
  readonly atStart?: readonly (keyof PageParts)[];
  /** Its members of `page.overlays`. */
  overlays?(page: PageParts): Partial<OverlayOperations>;
  /** Its members of `page.localAgents`. */
  localAgents?(page: PageParts): LocalAgentOperations;
  start?(page: PageParts): void;
}
