/** Comes before the policy is read for something the person has just done: a new profile has none yet. Never fails. */
export async function requestPolicy(): Promise<void> {
  await window.OrvanApi.json('/api/config/request', { method: 'POST' }).catch(() => {});
}
