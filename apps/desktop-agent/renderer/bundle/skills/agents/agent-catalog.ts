import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { AgentCatalogFeature, AgentCatalogState } from '../../../contracts/skills/personal-agents.ts';

const UNAVAILABLE = 'Agent marketplace is unavailable. Try again.';
const LOADING: AgentCatalogState = { status: 'loading', agents: [], source: null, error: null };

export const createCatalogLoader: AgentCatalogFeature['createCatalogLoader'] = ({ api, render }) => {
  const loads = createEpoch();
  let running: Promise<void> | null = null;

  async function read(refresh: boolean): Promise<void> {
    const isLatest = loads.begin();
    render(LOADING);
    try {
      const { agents, source } = await (refresh
        ? api.json('/api/agents?refresh=1')
        : api.json('/api/agents'));
      if (!Array.isArray(agents)) throw new Error(UNAVAILABLE);
      if (isLatest()) render({ status: 'ready', agents, source, error: null });
    } catch (failure) {
      const error = errorMessage(failure) || UNAVAILABLE;
      if (isLatest()) render({ ...LOADING, status: 'error', error });
    }
  }

  return Object.freeze({
    load({ refresh = false } = {}) {
      if (running && !refresh) return running;
      const load = read(refresh).finally(() => {
        if (running === load) running = null;
      });
      running = load;
      return load;
    },
  });
};
