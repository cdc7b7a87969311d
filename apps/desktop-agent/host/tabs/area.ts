import type { HostArea } from '../area.ts';
import type { Tabs } from './contract.ts';

export function create(): HostArea<Tabs> {
  return {
    service: { pageIdOf: () => undefined, internalDocuments: [], pagesClosed() {}, saveTabs() {} },
  };
}
