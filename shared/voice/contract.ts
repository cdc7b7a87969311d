import type { AreaContract } from '../contracts/area-contract.ts';

export interface VoiceContract extends AreaContract {}
