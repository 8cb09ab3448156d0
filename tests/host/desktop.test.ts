import { expect, test } from 'vitest';
import { startHost } from '../support/host.ts';

test('under the desktop shell it listens on loopback only, and stops when the shell says so', async () => {
  const host = await startHost({ isDesktop: true, parameters: ['--host', '0.0.0.0', '--port', '80'] });
  expect(host.output()).toContain(`"port":${host.port},"host":"127.0.0.1"`);
  expect(host.port).not.toBe(80);
  host.process.send({ type: 'orbanquel-agent-host-stop' });
  expect(await host.ended()).toBe(0);
  expect(host.log()).toContainEqual(expect.objectContaining({ event: 'host_shutdown', signal: 'desktop_stop' }));
});
