import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface WritingContract extends AreaContract {
  methods: {
    openWritingComposer(request?: object): Done;
  };
}
