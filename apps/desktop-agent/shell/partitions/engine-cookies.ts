import type { EngineSession } from '../engine/connection.ts';

export type EngineCookie = Awaited<ReturnType<typeof readAll>>[number];

export async function readAll(page: EngineSession) {
  return (await page.send('Network.getAllCookies')).cookies;
}

export async function readFor(page: EngineSession, url: string) {
  return (await page.send('Network.getCookies', { urls: [url] })).cookies;
}
