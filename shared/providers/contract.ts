import type { AreaContract } from '../contracts/area-contract.ts';

export interface ProvidersContract extends AreaContract {}
