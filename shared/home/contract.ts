import type { AreaContract } from '../contracts/area-contract.ts';

export interface HomeContract extends AreaContract {}
