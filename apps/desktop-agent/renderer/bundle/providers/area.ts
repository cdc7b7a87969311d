import type { ProvidersContract } from '../../contracts/providers/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const providersArea: BundleArea<ProvidersContract> = {
  features: {
    googleConnectionsController: stub,
    taskInlineJira: stub,
    taskInlineJiraController: stub,
    codexSetup: stub,
    calendar: stub,
    calendarWidget: stub,
    music: stub,
  },
};
