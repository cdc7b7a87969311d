import type { AreaContract } from '../contracts/area-contract.ts';

export interface AutofillContract extends AreaContract {}
