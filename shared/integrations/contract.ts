import type { AreaContract } from '../contracts/area-contract.ts';

export interface IntegrationsContract extends AreaContract {}
