// All that the floating Ask page does itself: the page that opened it then moves its panel in.
import { FLOATING_READY } from '#shared/ask/floating-placement.ts';

window.opener?.postMessage(FLOATING_READY, location.origin);
