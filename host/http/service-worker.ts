import type { ServerResponse } from 'node:http';

const LEAVING_WORKER = `
self.addEventListener('install', () => self.skipWaiting());
self.addEventListener('activate', (event) => event.waitUntil(leave()));
async function leave() {
  for (const name of await caches.keys()) await caches.delete(name);
  await self.registration.unregister();
  for (const page of await self.clients.matchAll({ type: 'window' })) page.navigate(page.url);
}
`;

/**
 * The workbench has no service worker. One that a browser keeps comes from whatever had this port before, and would go on to
 * answer in place of the host: when the browser looks for its next version, it gets one that removes itself.
 */
export function sendLeavingWorker(res: ServerResponse): void {
  res.writeHead(200, {
    'Content-Type': 'text/javascript',
    'Cache-Control': 'no-store',
    'Service-Worker-Allowed': '/',
  });
  res.end(LEAVING_WORKER);
}
