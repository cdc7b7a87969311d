import type { GenericApiConnection } from '#shared/providers/site-access.ts';
import { browserDestinationCandidates } from '../../planner/destinations/destination-candidates.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { BrowserDestination } from '../core/types.ts';
import type { Turn } from '../run/turn.ts';

export interface Destinations {
  readonly savedApps: readonly BrowserDestination[];
  readonly apiConnections: readonly GenericApiConnection[];
}

type PlaceServices = Pick<RuntimeServices, 'userPlaces' | 'agentsAndSkills' | 'connectedProviders'>;

/** Where the user may mean a task to go. What cannot be read is left out, and a private turn is told nothing of them. */
export async function readDestinations(
  { privateSession }: Turn,
  { userPlaces, agentsAndSkills, connectedProviders }: PlaceServices,
): Promise<Destinations> {
  const personal = <Value>(read: () => Promise<Value>, none: Value) =>
    privateSession ? none : read().catch(() => none);
  const [savedApps, importSummary, { skills: knownSkills }, apiConnections] = await Promise.all([
    personal(userPlaces.listSavedApps, []),
    personal(userPlaces.readBrowserImportSummary, null),
    agentsAndSkills.listKnownSkills().catch(() => ({ skills: [] })),
    personal(connectedProviders.listGenericApiConnections, []),
  ]);
  return {
    savedApps: browserDestinationCandidates({ savedApps, importSummary, knownSkills }),
    apiConnections,
  };
}
