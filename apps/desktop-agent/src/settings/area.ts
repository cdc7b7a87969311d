import { type RuntimeArea, vacant } from '../area.ts';

export function create(): RuntimeArea {
  return {
    routes: [
      { step: 26, name: 'account', create: vacant },
      { step: 27, name: 'accountAccess', create: vacant },
      { step: 28, name: 'accountSessions', create: vacant },
      { step: 28, name: 'referrals', create: vacant },
    ],
  };
}
