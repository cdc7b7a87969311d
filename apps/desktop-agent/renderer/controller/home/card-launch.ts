import type { HomeCard } from '#shared/home/contract.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** The kinds of quick action that are more than a prompt. */
const OWN_LAUNCH = ['browser', 'workflow', 'music', 'mcp', 'agent_create'] as const;

type Interaction = (typeof OWN_LAUNCH)[number];
type Launch = (card: HomeCard, press: MouseEvent) => unknown;

export type HomeCardLaunch = ReturnType<typeof createHomeCardLaunch>;

/** What the quick actions of Home do. A card that is more than a prompt shows once some area has offered its launch. */
export function createHomeCardLaunch(page: PageParts) {
  const launches: Partial<Record<Interaction, Launch>> = { browser: () => page.websiteQuestion.begin() };

  const runPrompt: Launch = ({ command = '', title, launchContext }) =>
    page.home.runHomeTask(command, {
      taskTitle: title,
      displayMessage: title,
      launchContext,
      launchedId: launchContext?.id,
    });

  function launchOf({ interaction, workflowId }: HomeCard): Launch | undefined {
    const kind = interaction === 'url_context' && workflowId ? 'workflow' : interaction;
    const own = OWN_LAUNCH.find((known) => known === kind);
    return own ? launches[own] : runPrompt;
  }

  feature('homeCards').configure({
    canLaunch: (card) => launchOf(card) !== undefined,
    onLaunch: (card, press) => page.home.runHomeQuickStart(async () => launchOf(card)?.(card, press)),
  });
  return Object.freeze({ offer: (offered: typeof launches) => void Object.assign(launches, offered) });
}
