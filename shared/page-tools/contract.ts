import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface PageToolsContract extends AreaContract {
  methods: {
    openDevTools(pageId: string): Done;
  };
}
