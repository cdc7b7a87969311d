import type { PasswordRecords, WebsitePasswordRecord } from '../records.ts';

export interface TestRecords extends PasswordRecords {
  list: readonly WebsitePasswordRecord[];
  /** Another hand in the same list, after it was read and before it is changed. */
  meanwhile?: () => void;
}

/** A profile's passwords in memory. */
export function openTestRecords(...list: readonly WebsitePasswordRecord[]): TestRecords {
  const records: TestRecords = {
    list,
    read: async () => records.list,
    async change(_profile, update) {
      records.meanwhile?.();
      records.list = update(records.list);
    },
  };
  return records;
}

export const login = (username: string, password = 'old', origin = 'https://a.test') => ({
  origin,
  username,
  password,
  createdAt: 1,
});
