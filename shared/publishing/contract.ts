import type { AreaContract } from '../contracts/area-contract.ts';

export interface PublishingContract extends AreaContract {}
