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
 * The workbench has no service worker. If a browser still has one, it belongs to whatever used this port before, and
 * would go on answering instead of the host. When the browser looks for an update of that worker, it gets this one,
 * which removes itself.
 */
export function sendLeavingWorker(res: ServerResponse): void {
  res.writeHead(200, {
    'Content-Type': 'text/javascript',
    'Cache-Control': 'no-store',
    'Service-Worker-Allowed': '/',
  });
  res.end(LEAVING_WORKER);
}
