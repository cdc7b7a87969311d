import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { ViewBounds } from '../tabs/surface.ts';

export interface FloatingAskRequest {
  readonly visible?: boolean;
  /** In the window. */
  readonly bounds?: ViewBounds;
  /** Gives the panel the keyboard. */
  readonly focus?: boolean;
}

export interface AskContract extends AreaContract {
  methods: {
    /** Places, shows or hides the floating Ask page that the window's own page has opened. */
    setAskFloating(request: FloatingAskRequest): Done;
  };
}
